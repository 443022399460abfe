import { registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerStartStep('ready', ({ viaRemote }) => {
  // After the first paint, which its code would hold up. A phone's first chat needs a few answers of the computer more.
  const delay = viaRemote ? 500 : 0;
  requestAnimationFrame(() => setTimeout(async () => (await import('./install.ts')).installTyping(), delay));
  return undefined;
});

registerSettingsSection({
  page: 'reading',
  id: 'math-typing',
  order: 60,
  component: lazy(() => import('./settings-section.tsx')),
});
