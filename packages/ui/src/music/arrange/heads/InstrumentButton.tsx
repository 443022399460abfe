/*
 * Shows the name of a track's sound as a button, and opens a menu of sounds to replace it. The
 * menu lists one family at a time, with the other families below; choosing one of those fetches
 * its sounds and puts a new menu in the old one's place. A choice commits an edit to the track,
 * and the button's text follows from the track it is given. Pointer presses stop here, because on
 * the head around it they would start a drag.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import {
  FAMILIES,
  familyOf,
  instrumentText,
  type SoundFamily,
  settingOf,
  soundsOf,
  usualSound,
} from '../../sounds/index.ts';

interface InstrumentButtonProps {
  project: ProjectClient;
  track: TrackRow;
  disabled: boolean;
}

/** Names a track's sound, and offers the engine's others. */
export function InstrumentButton({ project, track, disabled }: InstrumentButtonProps) {
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] } | null>(null);
  const { instrument } = track;

  const open = async (family: SoundFamily, x: number, y: number) => {
    const listed = await soundsOf(project, family);
    // With an empty list the family's usual sound stands in, so the menu has at least one to
    // choose.
    const sounds = listed.length > 0 ? listed : [usualSound(family)];
    const items = sounds.map((sound): MenuItem => {
      // The check mark needs both preset and program to agree, as sounds of different banks can
      // share a program number.
      const setting = settingOf(sound);
      return {
        id: `${sound.bank ?? 0}/${sound.program}/${sound.name}`,
        label: sound.name,
        checked: instrument?.preset === setting.preset && instrument?.program === setting.program,
        radio: true,
        run: () => void commitEdit([{ cmd: 'updateTrack', trackId: track.id, instrument: setting }], tx('换乐器')),
      };
    });
    const others = FAMILIES.filter((other) => other !== family).map((other) => ({
      id: other.id,
      label: `${other.label()}…`,
      // Passes the same x and y on, so the next family's menu doesn't jump.
      run: () => void open(other, x, y),
    }));
    setMenu({ x, y, items: [{ heading: family.label() }, ...items, { separator: true }, ...others] });
  };

  return (
    <>
      <button
        type="button"
        className="mu-th-sound"
        title={tx('换乐器')}
        disabled={disabled}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          // A sound that belongs to no known family opens the menu at the third one.
          void open(familyOf(instrument) ?? FAMILIES[2], left, bottom + 2);
        }}
      >
        {instrumentText(instrument)}
      </button>
      {menu && <PopupMenu {...menu} label={tx('换乐器')} onClose={() => setMenu(null)} />}
    </>
  );
}
