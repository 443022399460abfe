import { tx } from '@lumivane/core/i18n';
import { dialogs, editorTabs, gestures, keyOwners } from '../places/index.ts';
import { AudioPitchEditor } from './AudioPitchEditor.tsx';
import { blobView, takeBlobKey } from './keys.ts';
import { PitchDialog } from './PitchDialog.tsx';

editorTabs.add({ id: 'audio', order: 20, label: () => tx('修音'), component: AudioPitchEditor });
keyOwners.add({ id: 'blobs', order: 50, take: takeBlobKey });
gestures.add({
  id: 'blobs',
  running: () => blobView()?.dragging === true,
  cancel: () => void blobView()?.cancel(),
});
dialogs.add({ id: 'pitch', component: PitchDialog });
