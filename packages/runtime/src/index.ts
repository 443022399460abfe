export * from './application/index.ts';
export { setSwitches } from './browser/index.ts';
export * from './dialogs/index.ts';
export { handle, listen, wrapHandlers } from './messages/index.ts';
export { type PrintOptions, printHtml } from './printing/index.ts';
export { fromPageAddress, origins, serveScheme, toPageAddress } from './server/index.ts';
export * from './shell/index.ts';
export { startRuntime } from './start.ts';
export { createTray, type TrayOptions } from './tray/index.ts';
export type * from './types.ts';
export {
  allWindows,
  focusedWindow,
  isDark,
  openWindow,
  replaceWindowList,
  setThemeSource,
  windowOfPage,
} from './windows/index.ts';
