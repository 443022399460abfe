/*
 * Registers the tabs, the library page and the inspector section for samples as a side effect of
 * being imported; it exports nothing.
 */
import { tx } from '@lumivane/core/i18n';
import { editorTabs, inspectorSections, libraryPages } from '../places/index.ts';
import { missingCapability } from '../session/index.ts';
import { LoopBrowser } from './LoopBrowser.tsx';
import { LoopInspectorSection } from './LoopSection.tsx';
import { SamplerPage } from './SamplerPage.tsx';
import { SlicePage } from './SlicePage.tsx';

editorTabs.add({
  id: 'slice',
  order: 30,
  // A function, so the text is looked up when the label is needed and not at import.
  label: () => tx('切片'),
  component: SlicePage,
  when: () => missingCapability('slices') === null,
});
editorTabs.add({
  id: 'sampler',
  order: 40,
  label: () => tx('采样器'),
  component: SamplerPage,
  when: () => missingCapability('sampler') === null,
});
libraryPages.add({ id: 'loops', order: 10, label: () => tx('循环素材'), component: LoopBrowser });
inspectorSections.add({ id: 'loop', order: 10, component: LoopInspectorSection });
