import { tx } from '@lumivane/core/i18n';
import { editorTabs, gestures, keyOwners } from '../places/index.ts';
import { rollController } from './current.ts';
import { handleRollKey } from './keys.ts';
import { PianoRoll } from './PianoRoll.tsx';

editorTabs.add({ id: 'roll', label: () => tx('钢琴卷帘'), component: PianoRoll });
gestures.add({
  id: 'roll',
  running: () => rollController()?.dragging === true,
  cancel: () => void rollController()?.cancelGesture(),
});
keyOwners.add({ id: 'roll', area: 'roll', order: 20, take: (event) => handleRollKey(event) });
