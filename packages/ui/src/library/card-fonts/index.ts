export { applyCardFonts, installCardFonts, useCardLook } from './apply.ts';
export { CardSizeButton, FontSizePopover } from './FontSizePopover.tsx';
export { cardFontFaces, downloadFont, registerFont, useFontDownloads } from './font-files.ts';
export { cardFontStack } from './stack.ts';
