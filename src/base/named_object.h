#pragma once

// Sets the object name where an object is made: `m_info(named("infoLabel", new QLabel(this)))`
template <typename Object> Object *named(const char *name, Object *object)
{
    object->setObjectName(name);
    return object;
}
