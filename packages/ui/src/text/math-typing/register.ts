import { registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerStartStep('ready', () => {
  void import('./install.ts').then(({ installTyping }) => installTyping());
  return undefined;
});

registerSettingsSection({
  page: 'reading',
  id: 'math-typing',
  order: 60,
  component: lazy(() => import('./settings-section.tsx')),
});
