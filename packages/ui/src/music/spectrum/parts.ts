/*
 * Adds the spectrum panel to the editor's tabs when loaded.
 */
import { tx } from '@lumivane/core/i18n';
import { editorTabs } from '../places/index.ts';
import { SpectrumPanel } from './SpectrumPanel.tsx';

editorTabs.add({ id: 'spectrum', order: 60, label: () => tx('频谱'), component: SpectrumPanel });
