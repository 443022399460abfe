export { BrowserScreen } from './BrowserScreen.tsx';
export { BrowserSettings } from './BrowserSettings.tsx';
export { startBrowser } from './start.ts';
