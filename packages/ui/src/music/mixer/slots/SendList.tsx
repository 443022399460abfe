/*
 * Lists the sends of a strip, each with a level control and a menu, and offers the buses it does
 * not send to yet. Every change here goes through edit as a setSend or removeSend command that
 * names the send by strip and bus; levels go through the handle from sendHandle instead. Both the
 * menu of a send and the menu of offers are built when they are opened and share one state.
 */
import { tx } from '@lumivane/core/i18n';
import { type Command, MASTER, type Send, type StripRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { useInForce } from '../../automation/model/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { openMixDialog, openMixerPopover } from '../../state/index.ts';
import { SendLevel, sendHandle } from '../controls/index.ts';
import { closesLoop, type StripInfo } from '../model/index.ts';

interface SendListProps {
  project: ProjectClient;
  strip: StripRow;
  buses: readonly StripInfo[];
  editable: boolean;
}

interface LevelOfSendProps {
  project: ProjectClient;
  strip: string;
  bus: string;
  levelDb: number;
  disabled: boolean;
  label: string;
}

/**
 * A component of its own because it calls a hook for each send. Called in the loop of SendList,
 * the number of hooks would change with the number of sends, which React does not allow.
 */
function LevelOfSend({ project, strip, bus, levelDb, disabled, label }: LevelOfSendProps) {
  // Undefined when the base row has no send to this bus, whereas own always comes from the send
  // being drawn.
  const stored = project.mirror.getBaseRow('strips', strip)?.sends?.find((send) => send.bus === bus)?.levelDb;
  const level = useInForce(project, { kind: 'send', stripId: strip, bus }, { own: levelDb, stored, step: 0.1 });
  return <SendLevel {...level} handle={sendHandle(project, strip, bus)} disabled={disabled} label={label} />;
}

/** What a strip sends to buses. */
export function SendList({ project, strip, buses, editable }: SendListProps) {
  const { id: stripId, sends = [] } = strip;
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] } | null>(null);
  const edit = (label: string, ...commands: Command[]) => void commitEdit(commands, label);
  // Looks strips up by id for closesLoop, outside of any hook, so it reads the mirror at the time
  // of the call.
  const stripOf = (id: string) => project.mirror.getRow('strips', id);
  // A bus that is not in the list is shown by its id.
  const nameOf = (bus: string) => buses.find(({ id }) => id === bus)?.name ?? bus;
  // The master gets neither a list nor an add button. The hook above has to run before this
  // return.
  if (stripId === MASTER) return null;

  // One send per bus: commands and list keys know a send by its bus alone, so a bus already in use
  // is not offered, nor is the strip itself.
  const offered = buses.filter(({ id }) => id !== stripId && !sends.some(({ bus }) => bus === id));
  const add = ({ x, y }: { x: number; y: number }) =>
    setMenu({
      x,
      y,
      items: [
        ...offered.map(({ id: bus, name }) => {
          // A bus that would lead back to this strip stays in the menu, disabled and with a note,
          // so that the user can see why it cannot be chosen.
          const loops = closesLoop(stripOf, stripId, bus);
          return {
            id: bus,
            label: loops ? tx('{name}（会绕回自己）', { name }) : name,
            disabled: loops,
            // Starts the send at -12 dB. Mute and tap are not given, and the menu reads a send
            // without them as unmuted and after the fader.
            run: () => edit(tx('加发送'), { cmd: 'setSend', stripId, bus, levelDb: -12 }),
          };
        }),
        ...(offered.length > 0 ? [{ separator: true as const }] : []),
        { id: 'new', label: tx('新建总线…'), run: () => openMixDialog({ kind: 'bus' }) },
      ],
    });
  // The defaults matter for the toggles below, which send the opposite of what they read here.
  const menuOf = ({ bus, mute = false, tap = 'post' }: Send): MenuItem[] => [
    { id: 'pan', label: tx('声像…'), run: () => openMixerPopover({ kind: 'sendPan', strip: stripId, bus }) },
    {
      id: 'mute',
      label: tx('静音'),
      checked: mute,
      disabled: !editable,
      run: () => edit(tx('发送静音'), { cmd: 'setSend', stripId, bus, mute: !mute }),
    },
    {
      id: 'pre',
      label: tx('推子前'),
      checked: tap === 'pre',
      disabled: !editable,
      // A send without a tap counts as post, so the first use sends pre and the next one post.
      run: () => edit(tx('发送位置'), { cmd: 'setSend', stripId, bus, tap: tap === 'pre' ? 'post' : 'pre' }),
    },
    { separator: true },
    {
      id: 'remove',
      label: tx('移除发送'),
      danger: true,
      disabled: !editable,
      run: () => edit(tx('移除发送'), { cmd: 'removeSend', stripId, bus }),
    },
  ];

  return (
    <div className="mu-mx-sends">
      <ul aria-label={tx('发送⟨混音⟩')}>
        {sends.map((send) => {
          const { bus, levelDb, mute, tap } = send;
          const name = nameOf(bus);
          // Shared by the right click, which opens the menu at the pointer, and by a click on the
          // name, which opens it under the button.
          const openMenu = (x: number, y: number) => setMenu({ x, y, items: menuOf(send) });
          return (
            <li
              key={bus}
              className={mute ? 'off' : undefined}
              data-bus={bus}
              onContextMenu={(event) => {
                // The whole row answers the right click, the level control included. Stopping the
                // event keeps outer handlers from opening a menu of their own.
                event.preventDefault();
                event.stopPropagation();
                openMenu(event.clientX, event.clientY);
              }}
            >
              <button
                type="button"
                className="mu-mx-sendname"
                title={tap === 'pre' ? `${name} · ${tx('推子前')}` : name}
                aria-haspopup="menu"
                onClick={(event) => {
                  const { left, bottom } = event.currentTarget.getBoundingClientRect();
                  openMenu(left, bottom + 2);
                }}
              >
                {name}
              </button>
              <LevelOfSend
                project={project}
                strip={stripId}
                bus={bus}
                levelDb={levelDb}
                disabled={!editable}
                label={tx('发送到 {name}', { name })}
              />
            </li>
          );
        })}
      </ul>
      <IconButton
        label={tx('加发送')}
        className="mu-mx-add"
        disabled={!editable}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          add({ x: left, y: bottom + 2 });
        }}
      >
        <Plus size={12} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} label={tx('发送⟨混音⟩')} onClose={() => setMenu(null)} />}
    </div>
  );
}
