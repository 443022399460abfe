export { PhoneModeBar } from './PhoneModeBar.tsx';
export { PhoneSettingsIndex } from './PhoneSettingsIndex.tsx';
export { resumePracticeFeed, startFlag, startSet } from './practice-start.ts';
export { overlayGeometry, phoneWebCover, useOverlay } from './web-cover.ts';
