/*
 * Draws a folder as a tab that folds and unfolds its strips, with a menu to rename or delete it.
 * Whether it is collapsed comes in with the folder prop and is changed by a setFolder command, so
 * the tab turns only when the new value arrives. Local state covers just the open menu and the
 * renaming, during which a NameField takes the place of the button.
 */
import { tx } from '@lumivane/core/i18n';
import type { MixerOperation } from '@lumivane/core/music';
import { ChevronDown, ChevronRight, Folder, FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { PopupMenu } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import type { StripInfo } from '../model/index.ts';
import { NameField } from './NameField.tsx';

interface FolderTabProps {
  name: string;
  folder: NonNullable<StripInfo['folder']>;
  editable: boolean;
}

/** A folder between the strips, which hides what it holds. */
export function FolderTab({ name, folder: { id, collapsed, count, depth }, editable }: FolderTabProps) {
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const [renaming, setRenaming] = useState(false);
  const edit = (label: string, op: MixerOperation) => void commitEdit([{ cmd: 'mixer', op }], label);
  // Names what a click would do, not the present state. It serves as the text of the menu entry
  // and as the label of the edit.
  const label = collapsed ? tx('展开') : tx('折叠');
  const toggle = () => edit(label, { op: 'setFolder', id, collapsed: !collapsed });
  const Chevron = collapsed ? ChevronRight : ChevronDown;
  const Icon = collapsed ? Folder : FolderOpen;
  // Returns after all hooks have run. With the button gone, a click into the field cannot fold the
  // folder.
  if (renaming) {
    return (
      <div className="mu-mx-ftab">
        <NameField
          name={name}
          onDone={(next) => {
            // The field closes in either case. An undefined name means that nothing changed, and
            // then no edit is made.
            setRenaming(false);
            if (next !== undefined) edit(tx('重命名'), { op: 'setFolder', id, name: next });
          }}
        />
      </div>
    );
  }
  // A depth of 0 is turned into undefined, so that React leaves the data-depth attribute out.
  return (
    <>
      <button
        type="button"
        className={collapsed ? 'mu-mx-ftab collapsed' : 'mu-mx-ftab'}
        data-folder={id}
        data-depth={depth || undefined}
        title={name}
        aria-label={`${tx('基础文件夹')} ${name}`}
        aria-expanded={!collapsed}
        disabled={!editable}
        onClick={toggle}
        onContextMenu={(event) => {
          // Keeps the browser's own menu from covering this one.
          event.preventDefault();
          setMenu({ x: event.clientX, y: event.clientY });
        }}
      >
        <Chevron size={13} aria-hidden />
        <Icon size={14} aria-hidden />
        <span>{name}</span>
        <small>{count}</small>
      </button>
      {menu && (
        <PopupMenu
          {...menu}
          label={name}
          onClose={() => setMenu(null)}
          items={[
            { id: 'toggle', label, disabled: !editable, run: toggle },
            { id: 'rename', label: tx('重命名…'), disabled: !editable, run: () => setRenaming(true) },
            { separator: true },
            {
              id: 'remove',
              label: tx('删除文件夹'),
              danger: true,
              disabled: !editable,
              run: () => edit(tx('删除文件夹'), { op: 'removeFolder', id }),
            },
          ]}
        />
      )}
    </>
  );
}
