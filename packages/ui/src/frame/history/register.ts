import './history.css';
import { tx } from '@lumivane/core/i18n';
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

// Not before the last place is restored: what the start passes through is no visit.
registerStartStep('ready', (platform) => {
  installNavHistory();
  return platform.onMenu?.((command) => {
    if (command === 'nav.back') goHistory(-1);
    if (command === 'nav.forward') goHistory(1);
  });
});
