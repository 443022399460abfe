export { setBridge } from './bridge.ts';
export { reserveName } from './downloads.ts';
export { createEmitter } from './emitter.ts';
export {
  allWindows,
  focusedWindow,
  hearHelper,
  leaveAll,
  openWindow,
  replaceWindowList,
  windowOfPage,
} from './list.ts';
export { openPage, type Page } from './page.ts';
export { idleSeconds, keepAwake, showNotification } from './presence.ts';
export { answerOwnRequests } from './requests.ts';
export { giveKey, openStage, stage } from './stage.ts';
export { isDark, setThemeSource } from './theme.ts';
export type { OwnWindow } from './window.ts';
