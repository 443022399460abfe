export { type Awaited, announceFeature, hasFeature } from './awaited.ts';
export { installedLangs, switchLang, useLangPackStore } from './general/language-packs.ts';
