/*
 * Registers the voice features of the piano roll, such as the pitch layer, the phoneme lane and
 * their dialogs, in the shared lists of places. It exports nothing: importing it is what adds
 * them, once, because a module's body runs once.
 */
import './vocal.css';
import { dialogs, gestures, insertLabels, keyOwners, rollParts, rollTools } from '../places/index.ts';
import { ampInsertLabel } from '../singers/index.ts';
import { OperatorDialog, OperatorMenu } from './operators/OperatorMenu.tsx';
import { followPhonemeLane } from './phonemes/choice.ts';
import { PhonemeLane } from './phonemes/PhonemeLane.tsx';
import { pitchEditor } from './pitch/editor.ts';
import { pitchKeys } from './pitch/keys.ts';
import { PitchOverlay } from './pitch/PitchOverlay.tsx';
import { PitchTools } from './pitch/PitchTools.tsx';
import { RapDialog } from './rap/RapDialog.tsx';
import { RapPitchDialog } from './rap/RapPitchDialog.tsx';

insertLabels.add({ id: 'amps', label: ({ node, record }) => ampInsertLabel(node, record) });
rollParts.add({ id: 'operators', where: 'picker', component: OperatorMenu });
rollParts.add({ id: 'phonemes', where: 'lane', component: PhonemeLane });
rollParts.add({ id: 'pitch', where: 'notes', component: PitchOverlay });
rollTools.add({ id: 'pitch', component: PitchTools });
keyOwners.add({ id: 'pitch', area: 'roll', order: 10, take: (event) => pitchKeys(event) });
gestures.add({
  id: 'pitch',
  // Without an editor the comparison gives false, not undefined.
  running: () => pitchEditor()?.dragging === true,
  cancel: () => void pitchEditor()?.cancel(),
});
dialogs.add({ id: 'operator', component: OperatorDialog });
dialogs.add({ id: 'rap', component: RapDialog });
dialogs.add({ id: 'rap-pitch', component: RapPitchDialog });
// The function that ends the subscription is not kept, so the lane is followed for as long as the
// page runs.
followPhonemeLane();
