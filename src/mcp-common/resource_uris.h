#pragma once

// The resources whose changes the editor reports, by the URIs under which the MCP server has them.
constexpr char statusUri[] = "zentrix-mcp://status";
constexpr char snapshotUri[] = "zentrix-mcp://document-snapshot";
constexpr char snapshotWithPortOptionsUri[] = "zentrix-mcp://document-snapshot-with-port-options";
constexpr char currentPresetUri[] = "zentrix-mcp://current-preset";
constexpr char portNamesUri[] = "zentrix-mcp://port-names";

// In the order in which their changes are numbered: change 1 is of the status, and so is change 6.
constexpr const char *reportedUris[] = {
    statusUri, snapshotUri, snapshotWithPortOptionsUri, currentPresetUri, portNamesUri,
};
