/*
 * Draws the row of a track folder as one button that folds or unfolds it, with its name and the
 * number of its members. The folded state is part of the project's mixer, so a click commits an
 * edit rather than changing the view alone.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { ChevronDown, ChevronRight, Folder, FolderOpen } from 'lucide-react';
import { commitEdit } from '../../edits/index.ts';
import { useRow } from '../../mirror/index.ts';

interface FolderHeadProps {
  project: ProjectClient;
  id: string;
  top: number;
  height: number;
  canEd: boolean;
}

export function FolderHead({ project, id, top, height, canEd }: FolderHeadProps) {
  // Folders have no rows of their own but lie inside the project row; nothing is drawn for an id
  // it doesn't hold.
  const folder = useRow(project.mirror, 'project', PROJECT_ROW)?.mixer?.folders?.[id];
  if (!folder) return null;
  const { name, collapsed = false, members } = folder;
  const Chevron = collapsed ? ChevronRight : ChevronDown;
  const Icon = collapsed ? Folder : FolderOpen;
  // Names what a click will do, not the present state, and serves as the edit's label too.
  const label = collapsed ? tx('展开') : tx('折叠');
  return (
    <button
      type="button"
      className="mu-th mu-folder"
      data-folder={id}
      style={{ top, height }}
      disabled={!canEd}
      aria-expanded={!collapsed}
      title={`${label} ${name}`}
      onClick={() => void commitEdit([{ cmd: 'mixer', op: { op: 'setFolder', id, collapsed: !collapsed } }], label)}
    >
      <Chevron size={14} aria-hidden />
      <Icon size={15} aria-hidden />
      <strong className="mu-th-name">{name || id}</strong>
      <span className="mu-th-sound">{members.length}</span>
    </button>
  );
}
