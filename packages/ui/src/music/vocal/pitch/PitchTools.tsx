/*
 * Gives a vocal track's toolbar a button that switches the pitch layer and, while the layer is on,
 * a second one that opens a menu of actions on its points. The click builds the items from the
 * stores as they stand and keeps them in state with the button's position; PopupMenu is shown
 * while that state is set. The actions look up the selection again when they run.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { AudioWaveform, ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { bindingOf, formatShortcut } from '../../../kit/shortcuts/index.ts';
import { useField } from '../../mirror/index.ts';
import { canEditProject, useMissingCapability } from '../../session/index.ts';
import { usePianoRoll, useVocalEditor } from '../../state/index.ts';
import { bakeModelCurve, clearPitchPoints, smoothPitchPoints } from './actions.ts';
import { togglePitchLayer } from './keys.ts';

/** In the roll's toolbar: the pitch layer of a voice, and what can be done to its points. */
export function PitchTools({ project, trackId }: { project: ProjectClient; trackId: string }) {
  const isOn = useVocalEditor((editor) => editor.pitchOn);
  const kind = useField(project.mirror, 'tracks', trackId, 'kind');
  // Null when nothing is missing, otherwise a text that says why, shown both in the menu and
  // beside the buttons.
  const missing = useMissingCapability('pitchCurve');
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] } | null>(null);
  // Comes after the hooks, since React needs them called in the same order on each render.
  if (kind !== 'vocal') return null;
  const binding = bindingOf('music.roll.pitch');
  const items = (): MenuItem[] => {
    // Read with getState because items runs in a click, where hooks can't be called. Either
    // selected points or selected notes are enough.
    const hasPoints = useVocalEditor.getState().pitchSel.size > 0 || usePianoRoll.getState().selCount > 0;
    const disabled = !canEditProject() || !hasPoints;
    return [
      { id: 'smooth', label: tx('平滑音高'), disabled, run: () => void smoothPitchPoints(project) },
      { id: 'clear', label: tx('清除音高'), disabled, run: () => void clearPitchPoints(project) },
      { separator: true },
      { id: 'bake', label: tx('模型曲线转控制点'), disabled: disabled || missing !== null, run: bakeModelCurve },
      ...(missing ? [{ heading: missing }] : []),
    ];
  };
  return (
    <>
      <IconButton
        label={`${tx('音高编辑')}${binding ? ` (${formatShortcut(binding)})` : ''}`}
        pressed={isOn}
        onClick={togglePitchLayer}
      >
        <AudioWaveform size={15} aria-hidden />
      </IconButton>
      {isOn && (
        <IconButton
          label={tx('音高点')}
          aria-haspopup="menu"
          onClick={(event) => {
            const { left, bottom } = event.currentTarget.getBoundingClientRect();
            // The items are a snapshot: a selection that changes while the menu is open doesn't
            // alter what is disabled.
            setMenu({ x: left, y: bottom + 2, items: items() });
          }}
        >
          <ChevronDown size={13} aria-hidden />
        </IconButton>
      )}
      {isOn && missing && (
        <small className="mu-pitch-why">{tx('{why}：这里画的是谱面和你的音高点。', { why: missing })}</small>
      )}
      {menu && <PopupMenu {...menu} label={tx('音高点')} onClose={() => setMenu(null)} />}
    </>
  );
}
