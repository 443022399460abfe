export { getLang, glyphShortcuts, LANGS, type Lang, mt, setLang, tx } from './translate.ts';
