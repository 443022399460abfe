/*
 * Shows the open map's name in a pill whose menu lists the maps of the same set, with entries to
 * add, rename and delete. Choosing another map patches the app store, which makes it the open one.
 * The other three entries only set `asking`, which decides the dialog to render; its answer closes
 * the dialog before any edit from edits.ts is called. The list is read from the vault again when
 * the store's `rev` changes.
 */
import { type MindMap, mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { walkMapNodes } from '@lumivane/core/library';
import { Network, Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useAppStore } from '../../../frame/app/index.ts';
import { ConfirmDialog, type MenuItem, PopupMenu, PromptDialog } from '../../../kit/controls/index.ts';
import { addMap, deleteMap, renameMap } from '../edits.ts';
import { Pill } from './Pill.tsx';

const nameOf = ({ title }: MindMap): string => title || tx('没有名字的脑图');

/** With what tells it from another one of the same name, as two computers bring them together. */
function labelOf(map: MindMap, maps: readonly MindMap[]): string {
  const name = nameOf(map);
  // Two maps titled Biology with 12 and 30 nodes both get their count appended. Untitled maps
  // share the placeholder name, so they are told apart the same way.
  if (maps.every((each) => each === map || nameOf(each) !== name)) return name;
  let n = 0;
  walkMapNodes(map, () => n++);
  return `${name} · ${tx('{n} 张卡片', { n })}`;
}

/** The open map's name, and the way to the set's other maps. */
export function MapSwitch({ map }: { map: MindMap }) {
  useAppStore((app) => app.rev);
  // The fallback is a new array on each read; useShallow hands back the former one while the
  // entries are the same, so it doesn't cause renders without end.
  const maps = useAppStore(useShallow((app) => app.vault?.mapsOf(map.set) ?? []));
  const [asking, setAsking] = useState<'new' | 'rename' | 'delete' | null>(null);
  // What was selected or being edited belongs to the map being left, so it is cleared in the same
  // patch.
  const open = (key: string) =>
    useAppStore.getState().patch({ map: key, node: null, card: null, multi: [], editing: null });
  const answered = (act: (title: string) => Promise<unknown>) => (title: string | null) => {
    setAsking(null);
    // A null title changes nothing, while an empty one is still passed on.
    if (title !== null) void act(title);
  };

  const items: MenuItem[] = [
    ...maps.map((each) => ({
      id: each.id,
      label: labelOf(each, maps),
      checked: each.id === map.id,
      run: () => each.id !== map.id && open(mapKey(each)),
    })),
    { separator: true },
    { id: 'new', label: tx('新建脑图…'), icon: <Plus size={15} aria-hidden />, run: () => setAsking('new') },
    { id: 'rename', label: tx('重命名…'), icon: <Pencil size={15} aria-hidden />, run: () => setAsking('rename') },
    {
      id: 'delete',
      label: tx('删除这张脑图…'),
      icon: <Trash2 size={15} aria-hidden />,
      danger: true,
      disabled: maps.length < 2,
      run: () => setAsking('delete'),
    },
  ];
  return (
    <>
      <Pill
        text={nameOf(map)}
        title={tx('这个集合的脑图')}
        icon={<Network size={14} aria-hidden />}
        className="map-switch"
      >
        {(place) => <PopupMenu {...place} items={items} />}
      </Pill>
      {asking === 'new' && (
        <PromptDialog
          title={tx('新建脑图')}
          initial=""
          placeholder={tx('脑图的名字')}
          ok={tx('创建')}
          onDone={answered(async (title) => open(await addMap(map.set, title)))}
        />
      )}
      {asking === 'rename' && (
        <PromptDialog
          title={tx('重命名脑图')}
          initial={map.title}
          ok={tx('重命名')}
          onDone={answered((title) => renameMap(mapKey(map), title))}
        />
      )}
      {asking === 'delete' && (
        <ConfirmDialog
          title={tx('删除脑图「{title}」？', { title: nameOf(map) })}
          message={tx('只在这张脑图里的卡片会一起删掉。删除后可以撤销。')}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            setAsking(null);
            const next = maps.find(({ id }) => id !== map.id);
            if (!confirmed || !next) return;
            // Opens another map before deleting, so the view doesn't stay on the deleted one. With
            // maps A, B and C, deleting B opens A, and deleting A opens B.
            open(mapKey(next));
            void deleteMap(mapKey(map));
          }}
        />
      )}
    </>
  );
}
