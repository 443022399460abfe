import { tx } from '@lumivane/core/i18n';
import { editorTabs, overlays } from '../places/index.ts';
import { registerValueGesture } from './controls/index.ts';
import { MixDialogs } from './dialogs/index.ts';
import { MixerPanel } from './MixerPanel.tsx';

registerValueGesture();
editorTabs.add({ id: 'mixer', order: 10, label: () => tx('混音台'), component: MixerPanel });
overlays.add({ id: 'mix-dialogs', component: MixDialogs });
