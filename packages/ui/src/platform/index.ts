export { setPageAddresses, toPageAddress } from './addresses.ts';
export type { MusicBridge } from './music.ts';
export type { PhoneExtras, PhoneNav, Platform, WebPane, WinControls } from './platform.ts';
