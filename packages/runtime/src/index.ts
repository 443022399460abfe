export {
  entryCommand,
  entryValue,
  exitNow,
  getFolder,
  isPackaged,
  loginItem,
  onApp,
  quit,
  relaunch,
  saveOver,
  setAppName,
  setFolder,
  setLoginItem,
  startCommand,
  windowsLine,
} from './application/index.ts';
export {
  browserProcesses,
  browserProgram,
  OLDEST,
  reachable,
  StartFault,
  setSwitches,
  usualSize,
  windowClass,
} from './browser/index.ts';
export { setDialogTexts, showMessage, showOpenDialog, showSaveDialog, showWithoutWindow } from './dialogs/index.ts';
export { decryptStored, encryptString, KeychainRefused, keyStorage, onKde } from './keychain/index.ts';
export { createReplayBuffer, handle, listen, wrapHandlers } from './messages/index.ts';
export { type PrintOptions, printHtml } from './printing/index.ts';
export { cursorPoint, displays, fromSystem, onDisplaysChanged, openBanner, toSystem } from './screen/index.ts';
export { origins, serveEditor, serveScheme, toPageAddress } from './server/index.ts';
export { fileIcon, moveToTrash, openOutside, openPath, showInFolder } from './shell/index.ts';
export { startRuntime } from './start.ts';
export {
  macToolsReady,
  NO_PROGRAMS_FROM_FOLDER,
  onlyOffersPython,
  powershellPath,
  windowsFolder,
  windowsProgram,
} from './system-programs/index.ts';
export { nameWindows, saveShortcuts, windowsIcon } from './taskbar/index.ts';
export { createTray } from './tray/index.ts';
export type * from './types.ts';
export { startUtility } from './utility/index.ts';
export {
  allWindows,
  focusedWindow,
  idleSeconds,
  keepAwake,
  openWindow,
  replaceWindowList,
  reserveName,
  setThemeSource,
  showNotification,
  windowOfPage,
} from './windows/index.ts';
