export { setBridge } from './bridge.ts';
export { concealWindow } from './conceal.ts';
export { reserveName } from './downloads.ts';
export { createEmitter } from './emitter.ts';
export { followHabits, type Habits } from './habits.ts';
export {
  allWindows,
  focusedWindow,
  hearHelper,
  keepPageStorage,
  leaveAll,
  openWindow,
  replaceWindowList,
  windowOfPage,
} from './list.ts';
export { openPage, type Page } from './page.ts';
export { workAreas } from './placement.ts';
export { idleSeconds, keepAwake, showNotification } from './presence.ts';
export { answerOwnRequests } from './requests.ts';
export { expectPage, giveKey, hearSession, openStage, orderAhead, type Stage, stage, type Target } from './stage.ts';
export { setThemeSource } from './theme.ts';
export type { OwnWindow } from './window.ts';
