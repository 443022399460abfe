export { applyCardFonts, installCardFonts, useCardLook } from './apply.ts';
export { CardSizeButton, FontSizePopover, type FontSizePopoverProps } from './FontSizePopover.tsx';
export { cardFontFaces, downloadFont, registerFont, useFontDownloads } from './font-files.ts';
export { cardFontStack } from './stack.ts';
