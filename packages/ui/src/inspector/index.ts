/*
 * Importing this module registers the card inspector as a view and `answerFocusNote` as a start
 * step.
 */
import './inspector.css';
import { tx } from '@lumivane/core/i18n';
import { StickyNote } from 'lucide-react';
import { registerStartStep, registerView } from '../app/index.ts';
import { CardInspector } from './CardInspector.tsx';
import { answerFocusNote } from './focus-note.ts';

export { TagChips } from './TagChips.tsx';

registerView('inspector', {
  id: 'card',
  label: () => tx('卡片'),
  icon: StickyNote,
  component: CardInspector,
  // Both conditions must hold: reading mode on another screen doesn't offer the card view.
  when: ({ mode, screen }) => mode === 'reading' && screen === 'set',
});
registerStartStep('start', answerFocusNote);
