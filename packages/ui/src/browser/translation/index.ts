export { canTranslate, tellPage, toggleTranslation } from './pages.ts';
export { PageTranslateButton, TranslateExtItem } from './views.tsx';
