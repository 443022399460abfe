// Loaded together when the settings are first opened.
import './settings.css';

export { HapticsSection } from './general/HapticsSection.tsx';
export { LanguageSection } from './general/LanguageSection.tsx';
export { ModesSection } from './general/ModesSection.tsx';
export { PhoneLaunchSection } from './general/PhoneLaunchSection.tsx';
export { HelpDocs } from './help/HelpDocs.tsx';
export { SiteLinks } from './help/SiteLinks.tsx';
export { LibraryPlaceSection } from './library/LibraryPlaceSection.tsx';
export { TrashSection } from './library/TrashSection.tsx';
export { PaletteSection } from './look/PaletteSection.tsx';
export { UiThemeSection } from './look/UiThemeSection.tsx';
export { CardSourceLinkSection } from './reading/CardSourceLinkSection.tsx';
export { EpubSection } from './reading/EpubSection.tsx';
export { OcrSection } from './reading/OcrSection.tsx';
export { ReadingToolbarSection } from './reading/ReadingToolbarSection.tsx';
export { ShortcutsSection } from './shortcuts/ShortcutsSection.tsx';
