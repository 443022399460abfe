import { useRecording, useVocalEditor } from '../../state/index.ts';

/** The key of the lane among those below the roll. */
export const PHONEME_LANE = 'phonemes';

let former = 'velocity';

/** Shows the phonemes below the roll, or the lane that was there before. */
export function togglePhonemes(): void {
  const { lane } = useRecording.getState();
  if (lane !== PHONEME_LANE) former = lane;
  useRecording.setState({ lane: lane === PHONEME_LANE ? former : PHONEME_LANE });
}

/** The layer is on whenever its lane is chosen, by the key or from the list. */
export const followPhonemeLane = (): (() => void) =>
  useRecording.subscribe(({ lane }, before) => {
    if (lane !== before.lane) useVocalEditor.setState({ phonOn: lane === PHONEME_LANE, phonEdit: null });
  });
