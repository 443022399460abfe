export { setPageAddresses, toPageAddress } from './addresses.ts';
export { completeUnlessStopped } from './completion.ts';
export { useCutOff } from './connection.ts';
export { download } from './download.ts';
export { choosePageLanguage, dropPagePack, keepPagePack, keptPagePacks, startPageLanguage } from './language.ts';
export type { MusicBridge } from './music.ts';
export type { PencilSurface } from './pencil.ts';
export type { AdblockBridge, PhoneExtras, PhoneNav, Platform, WebPane, WinControls } from './platform.ts';
