export { dataAddress, setPageAddresses, toPageAddress } from './addresses.ts';
export { completeUnlessStopped } from './completion.ts';
export { useCutOff } from './connection.ts';
export { download } from './download.ts';
export {
  choosePageLanguage,
  dropPagePack,
  keepPagePack,
  keptPagePacks,
  ownPacks,
  startPageLanguage,
} from './language.ts';
export type { MusicBridge } from './music.ts';
export { lockOfThisPage, openPages } from './page-lock.ts';
export { atOnce, createPauses, inSlices, nextTurn } from './pauses.ts';
export type { PencilSurface } from './pencil.ts';
export type {
  AdblockBridge,
  LinuxProgress,
  PhoneExtras,
  PhoneNav,
  Platform,
  PreviewTurn,
  WebPaneEvent,
  WinControls,
} from './platform.ts';
export { isPhoneApp } from './platform.ts';
