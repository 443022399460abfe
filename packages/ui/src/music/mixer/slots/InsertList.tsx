/*
 * Lists the effects of a strip and lets the user add, open, bypass, reorder and remove them.
 * Changes are sent as commands through edit, and the list is drawn from the strip prop, so no
 * order of its own is kept here. Keys, drag and the menu all reorder through move, which drops
 * requests that would change nothing. The names and the offers for new effects come from
 * useEffects, and the only local state is the open menu.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { Command, Insert, StripRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Plus, Power } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { followDrag } from '../../../kit/drag/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { LIST_DRAG_START, openMixDialog, openMixerPopover } from '../../state/index.ts';
import { canPickFile, withPickedFile } from './effect-file.ts';
import { describeInsert, type OfferedEffect, useEffects } from './effects.ts';

interface InsertListProps {
  project: ProjectClient;
  strip: StripRow;
  editable: boolean;
}

/**
 * A convolution reverb is stored as a custom node, so the type alone does not tell. The answer
 * decides whether the menu of an insert offers the reverb dialog.
 */
const isReverb = ({ node }: Insert) =>
  node.type === 'reverb' || (node.type === 'custom' && node.kind === 'hal.convolutionReverb');

/** The effects of a strip, in the order in which the sound passes them. */
export function InsertList({ project, strip, editable }: InsertListProps) {
  const { id: stripId, inserts = [] } = strip;
  // Null until the engine has answered. Until then the add button is disabled and no insert is
  // marked as unplayable.
  const effects = useEffects(project);
  // The offers and the menu of an insert share this state, so opening one replaces the other.
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] } | null>(null);
  const list = useRef<HTMLUListElement>(null);
  const edit = (label: string, ...commands: Command[]) => void commitEdit(commands, label);

  // The index is the place that the insert shall have afterwards. In a list of three, 3 and -1 are
  // dropped, and so is the place it already has, so the callers need no checks of their own.
  const move = (insertId: string, index: number) => {
    if (index < 0 || index >= inserts.length || inserts[index].id === insertId) return;
    edit(tx('移动效果'), { cmd: 'moveInsert', stripId, insertId, index });
  };
  const remove = (insertId: string) => edit(tx('移除效果'), { cmd: 'removeInsert', stripId, insertId });
  // The element is passed for a click with a detail of 0, which is what a press from the keyboard
  // gives; a click of the pointer passes none.
  const open = (insert: string, beside?: Element) =>
    openMixerPopover({ kind: 'params', strip: stripId, insert }, beside);

  // A custom effect is made of a file, so the command waits until one is picked. When the user
  // picks none, nothing is added.
  const add = async ({ node }: OfferedEffect) => {
    const chosen = node.type === 'custom' ? await withPickedFile(node) : node;
    if (chosen) edit(tx('加效果'), { cmd: 'addInsert', stripId, insert: { node: chosen } });
  };
  const offer = ({ x, y }: { x: number; y: number }) =>
    setMenu({
      x,
      y,
      items: (effects ?? []).map((effect, index) => {
        // The dots after the name announce the file dialog, and the entry is disabled where the
        // platform offers no way to pick a file.
        const asksForFile = effect.node.type === 'custom';
        return {
          id: String(index),
          label: asksForFile ? `${translated(effect.name)}…` : translated(effect.name),
          disabled: asksForFile && !canPickFile(),
          run: () => void add(effect),
        };
      }),
    });
  // The parameters and the reverb dialog can be opened without the right to edit; moving and
  // removing cannot be done without it.
  const menuOf = (insert: Insert, index: number): MenuItem[] => [
    { id: 'params', label: tx('参数…'), run: () => open(insert.id) },
    ...(isReverb(insert)
      ? [{ id: 'reverb', label: tx('混响发送…'), run: () => openMixDialog({ kind: 'reverb', strip: stripId }) }]
      : []),
    { id: 'up', label: tx('上移'), disabled: !editable || index === 0, run: () => move(insert.id, index - 1) },
    {
      id: 'down',
      label: tx('下移'),
      disabled: !editable || index === inserts.length - 1,
      run: () => move(insert.id, index + 1),
    },
    { separator: true },
    { id: 'remove', label: tx('移除效果'), danger: true, disabled: !editable, run: () => remove(insert.id) },
  ];

  const onKeyDown = (event: KeyboardEvent, insertId: string, index: number) => {
    // Arrows count only together with Alt. A plain arrow leaves step undefined and the event goes
    // on untouched.
    const step = event.altKey ? { ArrowUp: -1, ArrowDown: 1 }[event.key] : undefined;
    const removes = event.key === 'Delete' || event.key === 'Backspace';
    if (!editable || (step === undefined && !removes)) return;
    // From here the key is taken, even when the move then turns out to be impossible, so that
    // neither the browser nor an outer handler acts on it too.
    event.preventDefault();
    event.stopPropagation();
    // Holding a key down sends one command and not a stream of them.
    if (event.repeat) return;
    if (step === undefined) remove(insertId);
    else move(insertId, index + step);
  };

  const onPointerDown = ({ nativeEvent, currentTarget }: PointerEvent, id: string) => {
    // The secondary button is left to the context menu.
    if (nativeEvent.button !== 0 || !editable) return;
    let place = 0;
    followDrag(nativeEvent, {
      element: currentTarget,
      threshold: LIST_DRAG_START,
      axis: 'y',
      move({ clientY }) {
        // The dragged row is left out of the count, so the result is the index after the move, as
        // move expects. With rows A, B and C, dragging A below the middle of B but not of C gives
        // 1, which is between the two.
        const others = [...(list.current?.children ?? [])].filter((row) => !row.contains(currentTarget));
        place = others.filter((row) => {
          const { top, height } = row.getBoundingClientRect();
          return clientY > top + height / 2;
        }).length;
      },
      // One command goes out at the end of the drag, so the steps in between leave no edits
      // behind.
      done: () => move(id, place),
    });
  };

  return (
    <div className="mu-mx-inserts">
      <ul ref={list} aria-label={tx('插入')}>
        {inserts.map((insert, index) => {
          const { name, playable } = describeInsert(insert, effects);
          const silent = tx('这个引擎放不了这种效果');
          return (
            <li key={insert.id} className={insert.bypass ? 'off' : undefined} data-insert={insert.id}>
              <button
                type="button"
                className="mu-mx-power"
                aria-label={tx('{name}：开关', { name })}
                aria-pressed={!insert.bypass}
                disabled={!editable}
                onClick={() =>
                  edit(insert.bypass ? tx('打开效果') : tx('旁通效果'), {
                    cmd: 'updateInsert',
                    stripId,
                    insertId: insert.id,
                    bypass: insert.bypass ? null : true,
                  })
                }
              >
                <Power size={10} aria-hidden />
              </button>
              <button
                type="button"
                className={playable ? 'mu-mx-insert' : 'mu-mx-insert mute'}
                title={playable ? name : `${name} · ${silent}`}
                aria-haspopup="dialog"
                onClick={({ detail, currentTarget }) => open(insert.id, detail === 0 ? currentTarget : undefined)}
                onPointerDown={(event) => onPointerDown(event, insert.id)}
                onKeyDown={(event) => onKeyDown(event, insert.id, index)}
                onContextMenu={(event) => {
                  // Keeps the browser's menu away, and stops the event before a handler further
                  // out can answer the same click.
                  event.preventDefault();
                  event.stopPropagation();
                  setMenu({ x: event.clientX, y: event.clientY, items: menuOf(insert, index) });
                }}
              >
                {name}
                {!playable && ' ⚠'}
              </button>
            </li>
          );
        })}
      </ul>
      <IconButton
        label={tx('加效果')}
        className="mu-mx-add"
        disabled={!editable || !effects}
        onClick={(event) => {
          // Opens the offers just under the button, aligned with its left edge, and not at the
          // pointer, so a press from the keyboard works as well.
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          offer({ x: left, y: bottom + 2 });
        }}
      >
        <Plus size={12} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} label={tx('效果')} onClose={() => setMenu(null)} />}
    </div>
  );
}
