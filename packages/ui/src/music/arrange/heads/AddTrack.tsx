/*
 * Draws the button below the track rows and the menu it opens, from which an audio, vocal or
 * instrument track is added. These choices all end in one function, which commits the edit and
 * only then selects the new row and brings it into sight. An instrument takes one step more, as
 * the sounds of its family are fetched first. The menu's items are built at each opening, so they
 * show the labels and panels of that moment.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { AudioLines, Library, Mic, Piano, Plus } from 'lucide-react';
import { useState } from 'react';
import { type MenuItem, mayTakeFocus, PopupMenu } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { sidePanels } from '../../places/index.ts';
import { FAMILIES, type SoundFamily, settingOf, soundsOf, usualSound } from '../../sounds/index.ts';
import { currentArrangement, showPanelPage, useArrangeView } from '../../state/index.ts';

async function addTrack(track: Partial<TrackRow> & Pick<TrackRow, 'name' | 'kind'>): Promise<void> {
  // Chosen here rather than read from an answer, so that the same id serves the command, the
  // selection and the scrolling.
  const id = newId();
  // When the edit doesn't go through, the selection and the focus stay as they were.
  if (!(await commitEdit([{ cmd: 'addTrack', track: { ...track, id } }], tx('加轨道')))) return;
  useArrangeView.setState({ selTrack: id, selClips: new Set() });
  currentArrangement()?.reveal(id);
  // Not to the button: Space is to play now.
  if (mayTakeFocus()) document.querySelector<HTMLElement>('.mu-heads')?.focus({ preventScroll: true });
}

/** With the usual sound of its family; the head offers the others. */
async function addInstrument(project: ProjectClient, family: SoundFamily): Promise<void> {
  // The track is added only after this list has arrived, with its sound already set, so both are
  // one edit.
  const sound = usualSound(family, await soundsOf(project, family));
  await addTrack({ name: family.label(), kind: 'instrument', role: family.id, instrument: settingOf(sound) });
}

interface OpenMenu {
  x: number;
  y: number;
  items: MenuItem[];
}

/** The row below the tracks. */
export function AddTrack({ project, top, disabled }: { project: ProjectClient; top: number; disabled: boolean }) {
  const [menu, setMenu] = useState<OpenMenu | null>(null);

  const open = (x: number, y: number) => {
    const families = FAMILIES.map((family) => ({
      id: family.id,
      label: family.label(),
      icon: <Piano size={15} aria-hidden />,
      run: () => void addInstrument(project, family),
    }));
    // Without a side panel of this id the entry stays in the menu, but disabled.
    const hasLibrary = sidePanels.all().some(({ id }) => id === 'library');
    setMenu({
      x,
      y,
      items: [
        {
          id: 'audio',
          label: tx('音频轨'),
          icon: <AudioLines size={15} aria-hidden />,
          run: () => void addTrack({ name: tx('音频'), kind: 'audio' }),
        },
        {
          id: 'vocal',
          label: tx('人声轨'),
          icon: <Mic size={15} aria-hidden />,
          run: () => void addTrack({ name: tx('人声'), kind: 'vocal' }),
        },
        { separator: true },
        { heading: tx('乐器') },
        ...families,
        { separator: true },
        {
          id: 'library',
          label: tx('打开资源库…'),
          icon: <Library size={15} aria-hidden />,
          disabled: !hasLibrary,
          run: () => showPanelPage('library', 'library'),
        },
      ],
    });
  };

  return (
    <div className="mu-add-track" style={{ top }}>
      <button
        type="button"
        disabled={disabled}
        onClick={(event) => {
          // The menu hangs two pixels below the button's lower left corner: a bottom edge at 300
          // gives y = 302.
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          open(left, bottom + 2);
        }}
      >
        <Plus size={15} aria-hidden />
        {tx('加轨道')}
      </button>
      {menu && <PopupMenu {...menu} label={tx('加轨道')} onClose={() => setMenu(null)} />}
    </div>
  );
}
