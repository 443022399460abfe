// Apart from the rest of remote access, whose ciphers nobody should load who only asks for a right.

export { botMethodNeed, botMethods } from './bot-methods.ts';
export { DEFAULT_DEVICE_PERM, type DevicePerm, isDevicePerm, permAllows, permLabel } from './tiers.ts';
