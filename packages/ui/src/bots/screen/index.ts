export { BotScreenView } from './BotScreenView.tsx';
export { ScreenTab, useHoldFlag } from './ScreenTab.tsx';
export { ScreenThumb } from './ScreenThumb.tsx';
export { WorkScreenPeek } from './WorkScreenPeek.tsx';
