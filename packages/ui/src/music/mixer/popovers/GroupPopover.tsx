/*
 * Lets the user tick the strips of a mix group and stores the whole membership in one command.
 * Ticks live only in local state until a button is pressed. The popover closes once the commit
 * succeeds; otherwise it stays open with the ticks intact.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { commitEdit } from '../../edits/index.ts';
import { canEditProject } from '../../session/index.ts';
import { closeMixerPopover } from '../../state/index.ts';
import { useStripList } from '../model/index.ts';

interface GroupPopoverProps {
  project: ProjectClient;
  id: string;
  members: readonly string[];
  titleId: string;
}

/** Which strips move together. */
export function GroupPopover({ project, id, members, titleId }: GroupPopoverProps) {
  // The list also carries folder tabs, which are no strips; the master is left out as well.
  const strips = useStripList(project).filter(({ style }) => style !== 'master' && style !== 'bfolder');
  // Read from `members` at mount only. The host's key contains the members, so a popover opened
  // for other ones starts afresh.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() => new Set(members));
  const disabled = !canEditProject();
  const toggle = (strip: string) =>
    setChosen((now) => {
      const next = new Set(now);
      // `delete` returns false for a strip that was not in the set, and then it is added. The set
      // is copied first because React skips an update that returns the same object.
      if (!next.delete(strip)) next.add(strip);
      return next;
    });
  const store = async (next: readonly string[]) => {
    const op = { op: 'setGroup' as const, id, members: [...next] };
    if (await commitEdit([{ cmd: 'mixer', op }], tx('混音编组'))) closeMixerPopover();
  };
  return (
    <>
      <h3 id={titleId}>{tx('混音编组')}</h3>
      <p className="mu-mx-note">{tx('一起推推子、静音和独奏。按住 Ctrl 只动一条。')}</p>
      <div className="mu-mx-members">
        {strips.map(({ id: strip, name }) => (
          <label key={strip}>
            <input type="checkbox" checked={chosen.has(strip)} disabled={disabled} onChange={() => toggle(strip)} />
            {name}
          </label>
        ))}
      </div>
      <div className="mu-mx-actions">
        <button type="button" className="btn s" disabled={disabled} onClick={() => void store([])}>
          {tx('解散')}
        </button>
        <button
          type="button"
          className="btn p"
          disabled={disabled || chosen.size < 2}
          onClick={() => void store([...chosen])}
        >
          {tx('编组')}
        </button>
      </div>
    </>
  );
}
