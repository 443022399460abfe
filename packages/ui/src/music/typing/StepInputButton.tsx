/*
 * Renders a roll toolbar button that shows whether step input is on and flips it, and renders
 * nothing while the typing capability is missing.
 */
import { tx } from '@lumivane/core/i18n';
import { ListMusic } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { canEditProject, useMissingCapability } from '../session/index.ts';
import { useRecording } from '../state/index.ts';
import { setStepInput } from './step-input.ts';
import { setTyping } from './typing.ts';

/** Writes what is typed note by note, whatever the song's time. */
export function StepInputButton() {
  const { on } = useRecording((recording) => recording.step);
  const missing = useMissingCapability('typing');
  if (missing !== null) return null;
  return (
    <IconButton
      label={`${tx('步进输入')}${tx('：逐个键入音符；句号是休止，逗号延长上一个音')}`}
      className="mu-roll-step"
      pressed={on}
      disabled={!canEditProject()}
      onClick={() => {
        // Steps are written from the typing keys, so typing must run too; switching steps off
        // leaves typing as it is.
        if (!on) setTyping(true);
        setStepInput(!on);
      }}
    >
      <ListMusic size={15} aria-hidden />
    </IconButton>
  );
}
