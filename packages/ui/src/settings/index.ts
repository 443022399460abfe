export { installedLangs, switchLang, useLangPackStore } from './general/language-packs.ts';
