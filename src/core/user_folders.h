#pragma once

// Makes relative values of the XDG variables for the user's folders count as not set, as they must;
// Qt would take them. An AI client may hand over "${XDG_DATA_HOME}" as it stands. For the very
// start of a program: Qt remembers some of these folders.
void ignoreRelativeUserFolders();
