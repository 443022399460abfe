// Loaded together when the settings are first opened.
import './settings.css';

export { HapticsSection } from './general/HapticsSection.tsx';
export { LanguageSection } from './general/LanguageSection.tsx';
export { ModesSection } from './general/ModesSection.tsx';
export { HelpDocs } from './help/HelpDocs.tsx';
export { SiteLinks } from './help/SiteLinks.tsx';
export { PaletteSection } from './look/PaletteSection.tsx';
export { UiThemeSection } from './look/UiThemeSection.tsx';
export { ShortcutsSection } from './shortcuts/ShortcutsSection.tsx';
