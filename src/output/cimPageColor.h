// A page's colour context, from its merged ticket (which may be null) into the colour manager. Failures are recorded.
#pragma once

class gphColorMgr;
class ptTicket;
class xpsPackage;

// The profiles that untagged RGB and CMYK content is taken to be in.
bool cimSetDefaultProfiles(xpsPackage& package, gphColorMgr& colorMgr, const ptTicket* ticket);
// The space in which transparency is blended.
bool cimSetBlendProfile(xpsPackage& package, gphColorMgr& colorMgr, const ptTicket* ticket);
// The profile that the device is to use in place of its own; none unless this page's ticket names one.
bool cimSetDeviceProfile(xpsPackage& package, gphColorMgr& colorMgr, const ptTicket* ticket);
