export { openBanner } from './banner.ts';
export { cursorPoint } from './cursor.ts';
export { displays, fromSystem, hearDisplays, onDisplaysChanged, toSystem } from './displays.ts';
