/*
 * Imported for its effects: it loads the styles, adds the card tab for a set open in reading mode,
 * and makes the focus listener a start step.
 */
import './inspector.css';
import { tx } from '@lumivane/core/i18n';
import { StickyNote } from 'lucide-react';
import { registerStartStep, registerView } from '../../frame/app/index.ts';
import { CardInspector } from './CardInspector.tsx';
import { answerFocusNote } from './focus-note.ts';

registerView('inspector', {
  id: 'card',
  label: () => tx('卡片'),
  icon: StickyNote,
  component: CardInspector,
  when: ({ mode, screen }) => mode === 'reading' && screen === 'set',
});
registerStartStep('start', answerFocusNote);
