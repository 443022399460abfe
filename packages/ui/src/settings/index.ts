export { useLangPackStore } from './general/language-packs.ts';
