import { registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy, loadPatiently } from '../../kit/controls/index.ts';

registerStartStep('ready', () => {
  // After the first paint, which its code would hold up.
  requestAnimationFrame(() =>
    setTimeout(async () => (await loadPatiently(() => import('./install.ts'))).installTyping()),
  );
  return undefined;
});

registerSettingsSection({
  page: 'reading',
  id: 'math-typing',
  order: 60,
  component: lazy(() => import('./settings-section.tsx')),
});
