export { BrowserScreen } from './BrowserScreen.tsx';
