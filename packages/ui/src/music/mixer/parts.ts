/*
 * Importing this module is what plugs the mixer into the app: it registers its tab, overlays and
 * dialog, and ties the mixer view's state to the music session.
 */
import { tx } from '@lumivane/core/i18n';
import { OutputNotices } from '../output/index.ts';
import { dialogs, editorTabs, overlays } from '../places/index.ts';
import { useMusicSession } from '../session/index.ts';
import { useMixerView } from '../state/index.ts';
import { registerValueGesture } from './controls/index.ts';
import { MixDialogs, SectionDialog } from './dialogs/index.ts';
import { MixerPanel } from './MixerPanel.tsx';

registerValueGesture();
useMusicSession.subscribe(({ project, status }, before) => {
  if (project === before.project && status?.readOnly === before.status?.readOnly) return;
  // Either change raises `cap` by one, but only another project empties `sel`; a flip of read-only
  // alone leaves it as it was.
  useMixerView.setState(({ cap }) => ({ cap: cap + 1, ...(project !== before.project && { sel: [] }) }));
});
editorTabs.add({ id: 'mixer', order: 10, label: () => tx('混音台'), component: MixerPanel });
overlays.add({ id: 'output', component: OutputNotices });
overlays.add({ id: 'mix-dialogs', component: MixDialogs });
dialogs.add({ id: 'probe', component: SectionDialog });
