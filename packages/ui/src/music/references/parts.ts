import { tx } from '@lumivane/core/i18n';
import { editorTabs } from '../places/index.ts';
import { missingCapability } from '../session/index.ts';
import { ReferencesPage } from './ReferencesPage.tsx';

editorTabs.add({
  id: 'ref',
  order: 50,
  label: () => tx('参考曲'),
  component: ReferencesPage,
  when: () => missingCapability('references') === null,
});
