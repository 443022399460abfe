import './history.css';
import { tx } from '@lumivane/core/i18n';
import { hasOpenLayer } from '../../kit/controls/index.ts';
import { registerGlobalKey, registerStartStep, registerView } from '../app/index.ts';
import { HistoryButtons } from './HistoryButtons.tsx';
import { installNavHistory } from './install.ts';
import { goHistory } from './sources.ts';

registerView('bar-start', { id: 'history', label: () => tx('后退'), component: HistoryButtons, order: -10 });
for (const [id, step] of [
  ['nav.back', -1],
  ['nav.forward', 1],
] as const) {
  registerGlobalKey(id, () => {
    goHistory(step);
    // Taken in any case: the browser's own history holds nothing of ours.
    return true;
  });
}

/** The mouse's side buttons, as `MouseEvent.button` numbers them. */
const SIDE_BUTTONS: Readonly<Record<number, -1 | 1>> = { 3: -1, 4: 1 };

function onSideButton(event: MouseEvent): void {
  const step = SIDE_BUTTONS[event.button];
  if (!step) return;
  event.preventDefault();
  if (!hasOpenLayer()) goHistory(step);
}

// Not before the last place is restored: what the start passes through is no visit.
registerStartStep('ready', (platform) => {
  installNavHistory();
  window.addEventListener('mouseup', onSideButton);
  const offMenu = platform.onMenu?.((command) => {
    if (command === 'nav.back') goHistory(-1);
    if (command === 'nav.forward') goHistory(1);
  });
  return () => {
    window.removeEventListener('mouseup', onSideButton);
    offMenu?.();
  };
});
