/*
 * Registers the screen of a set as a main view when imported, and gathers the exports of the
 * reading code.
 */
import './reading.css';
import { tx } from '@lumivane/core/i18n';
import { registerView } from '../app/index.ts';
import { SetScreen } from './SetScreen.tsx';

export { type CardSourceLink, cardSourceLink, cardToPdf, pdfToCard } from './card-source-link.ts';
export { registerSetPane, type SetPane, setPane } from './panes.ts';
export { epubTurning, readBar } from './reader-preferences.ts';
export { canRead, type ReaderProps, readerFor, registerReader } from './readers.ts';
export { CARD_W, FOLD_LINE, INK_UNITS, MAP_GAP_X, MAP_GAP_Y, ROW_STEP } from './sizes.ts';

registerView('main', {
  id: 'set',
  label: () => tx('集合'),
  component: SetScreen,
  // A chosen ID isn't enough: the vault must hold that set too, or this view doesn't apply.
  when: ({ mode, screen, set, vault }) => mode === 'reading' && screen === 'set' && !!set && !!vault?.sets.has(set),
});
