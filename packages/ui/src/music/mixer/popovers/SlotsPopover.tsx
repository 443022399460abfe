/*
 * Shows the insert list or the send list of one strip under a heading, as which decides. The strip
 * is followed by its id through useRow, and the row found is handed to the list together with the
 * right to edit.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useRow } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { busesOf, useStripList } from '../model/index.ts';
import { InsertList, SendList } from '../slots/index.ts';

interface SlotsPopoverProps {
  project: ProjectClient;
  strip: string;
  which: 'inserts' | 'sends';
  titleId: string;
}

/** The effects or sends of a strip that has no room for them. */
export function SlotsPopover({ project, strip: id, which, titleId }: SlotsPopoverProps) {
  const strip = useRow(project.mirror, 'strips', id);
  const buses = busesOf(useStripList(project));
  // Stays below the hooks, which React needs in the same order on every render.
  if (!strip) return null;
  const common = { project, strip, editable: canEditProject() };
  return (
    <>
      <h3 id={titleId}>{which === 'inserts' ? tx('插入') : tx('发送⟨混音⟩')}</h3>
      {which === 'inserts' ? <InsertList {...common} /> : <SendList {...common} buses={buses} />}
    </>
  );
}
