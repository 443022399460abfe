import './variables.css';
import './themes.css';
import './base.css';

export { type BadgeShape, roundedPolygonPath, themeBadgeShape } from './badge-shapes.ts';
export { CARD_COLORS, COLOR_NAMES, type ColorName } from './card-colors.ts';
export { appearanceChoice, paletteChoice, regionChoice, themeChoice, variantChoices } from './choices.ts';
export { installAppearance, onThemeChange } from './follow.ts';
export { fontAvailable, fontMissing } from './font-available.ts';
export { installFontLoader, loadFallbackGlyphs } from './font-loader.ts';
export { probeHighlightSupport } from './highlight-support.ts';
export { isNarrow, onLayoutChange, onPixelRatioChange, reduceMotion, safeAreaTop, useNarrow } from './layout.ts';
export { applyPalette } from './palette.ts';
export { PALETTES } from './palettes.ts';
export { followPointer, lookAt } from './pointer-tilt.ts';
export {
  applyTheme,
  currentVariant,
  onThemeApplied,
  setAppearance,
  setAppearancePlatform,
  setPartyRegion,
  setTheme,
  setThemeVariant,
} from './theme.ts';
export {
  APPEARANCES,
  type Appearance,
  PARTY_REGIONS,
  type PartyRegion,
  type Swatch,
  THEMES,
  type Theme,
} from './themes.ts';
export { WinControls } from './WinControls.tsx';
export { installWindowsFontFaces } from './windows-fonts.ts';
