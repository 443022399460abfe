/*
 * Registers a start step that begins loading the text field helpers without waiting for them, and
 * a lazily loaded settings section on the reading page.
 */
import { lazy } from 'react';
import { registerSettingsSection, registerStartStep } from '../app/index.ts';

registerStartStep('ready', () => {
  void import('../text-fields/index.ts').then(({ installFieldMath, installInputFormatting, installMathCopy }) => {
    installInputFormatting();
    installFieldMath();
    installMathCopy();
  });
  return undefined;
});

registerSettingsSection({
  page: 'reading',
  id: 'math-typing',
  order: 60,
  component: lazy(() => import('./settings-section.tsx')),
});
