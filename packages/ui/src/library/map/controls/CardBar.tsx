/*
 * Draws the toolbar for the selected cards and sends each action on with the map's key. The
 * selection comes from the app store and is brought down to `nodes`, and to `only` when it is a
 * single card; that decides which buttons show. Adding, renaming, writing a note and the further
 * menu need `only`, while colouring, asking and deleting take all of `nodes`. Colours, tags and
 * the menu share the one `open` state, so that opening one replaces another.
 */
import { cardKey, type MindMap } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { findNode } from '@lumivane/core/library';
import { CornerDownRight, Ellipsis, Hash, ListPlus, Palette, Pencil, StickyNote, Trash2 } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { CARD_COLORS } from '../../../kit/appearance/index.ts';
import { IconButton, MenuLayer } from '../../../kit/controls/index.ts';
import { CardNodeMenu, changeTags, TagChips } from '../../cards/index.ts';
import { AskButton } from '../../reading/index.ts';
import { addChild, addSibling } from '../add-cards.ts';
import { editText } from '../card/edited-text.ts';
import { colorNodes, deleteNodes } from '../edits.ts';

/**
 * Edits are addressed by `mapKey`; `map` is only read, to find nodes and their cards.
 */
interface CardBarProps {
  mapKey: string;
  map: MindMap;
}

/** What can be done with the selected cards. */
export function CardBar({ mapKey, map }: CardBarProps) {
  const selected = useAppStore((app) => app.node);
  const multi = useAppStore((app) => app.multi);
  const vault = useAppStore((app) => app.vault);
  // The value is not used: subscribing draws the bar again when `rev` changes, so that the card
  // below is looked up afresh in the vault.
  useAppStore((app) => app.rev);
  // Which layer is open, and the point of the window where it is placed.
  const [open, setOpen] = useState<{ what: 'colors' | 'tags' | 'menu'; x: number; y: number } | null>(null);
  const found = selected === null ? undefined : findNode(map, selected);
  // Several selected cards go before the single one. A single node that is no longer in the map
  // leaves the list empty, and then no bar is drawn.
  const nodes = multi.length > 0 ? multi : found ? [found.node.node] : [];
  // Undefined unless exactly one card is selected: for two nodes the bar shows the count 2 in
  // place of the single card's buttons.
  const [only] = nodes.length === 1 ? nodes : [];
  // Has to stay below the hooks, which must run in the same order on every render.
  if (nodes.length === 0) return null;

  // With several cards `only` is undefined and this is false, so the delete button shows for them.
  const root = only === map.root.node;
  // Stays undefined for several cards, or when the vault has no such card; the tag button and its
  // dialog are then left out.
  const card = only === undefined ? undefined : vault?.card(found?.node.card ?? '');
  const close = () => {
    // What is still being typed belongs to the card.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    // Comes after the blur: once the layer is gone, its field could no longer hand over what was
    // typed.
    setOpen(null);
  };
  // Gives the click handler for one layer, placed at the button's left edge and 6 pixels above its
  // top: a button at top 400 opens it at 394.
  const show = (what: 'colors' | 'tags' | 'menu') => (event: MouseEvent) => {
    const { left, top } = event.currentTarget.getBoundingClientRect();
    setOpen({ what, x: left, y: top - 6 });
  };
  return (
    // The focus stays on the map, so that its keys go on working.
    <div className="card-bar" role="toolbar" aria-label={tx('卡片')} onMouseDown={(event) => event.preventDefault()}>
      {only === undefined ? (
        <span className="card-bar-count">{tx('选中 {n} 张', { n: nodes.length })}</span>
      ) : (
        <>
          <IconButton label={tx('新建子卡片（Tab）')} onClick={() => void addChild(mapKey, only)}>
            <CornerDownRight size={16} aria-hidden />
          </IconButton>
          {!root && (
            <IconButton label={tx('新建同级卡片（Enter）')} onClick={() => void addSibling(mapKey, only)}>
              <ListPlus size={16} aria-hidden />
            </IconButton>
          )}
          <hr />
          <IconButton
            label={tx('修改标题（F2）')}
            onClick={() => useAppStore.getState().patch({ editing: only, multi: [] })}
          >
            <Pencil size={15} aria-hidden />
          </IconButton>
          <IconButton label={tx('写笔记')} onClick={() => editText(only, 'note')}>
            <StickyNote size={15} aria-hidden />
          </IconButton>
        </>
      )}
      <IconButton label={tx('颜色')} onClick={show('colors')}>
        <Palette size={15} aria-hidden />
      </IconButton>
      {card && (
        <IconButton label={tx('标签')} onClick={show('tags')}>
          <Hash size={15} aria-hidden />
        </IconButton>
      )}
      <AskButton subject={() => ({ cards: nodes.flatMap((node) => findNode(map, node)?.node.card ?? []) })} />
      {!root && (
        <IconButton label={tx('删除（Delete）')} onClick={() => void deleteNodes(mapKey, nodes)}>
          <Trash2 size={15} aria-hidden />
        </IconButton>
      )}
      {only !== undefined && (
        <IconButton label={tx('更多')} onClick={show('menu')}>
          <Ellipsis size={16} aria-hidden />
        </IconButton>
      )}
      {open?.what === 'colors' && (
        <MenuLayer x={open.x} y={open.y} onClose={close} className="map-colors" label={tx('颜色')}>
          {[undefined, ...CARD_COLORS].map((color) => (
            <button
              key={color?.name ?? 'none'}
              type="button"
              role="menuitem"
              title={color?.label() ?? tx('没有颜色')}
              aria-label={color?.label() ?? tx('没有颜色')}
              style={{ background: color?.swatch }}
              onClick={() => {
                // On the first button `color` is undefined, so the nodes are coloured with no
                // name, which stands for no colour.
                close();
                colorNodes(mapKey, nodes, color?.name);
              }}
            />
          ))}
        </MenuLayer>
      )}
      {open?.what === 'tags' && card && (
        <MenuLayer x={open.x} y={open.y} onClose={close} role="dialog" className="map-tags" label={tx('标签')}>
          <TagChips tags={card.tags} onChange={(change) => void changeTags(cardKey(card), change)} />
        </MenuLayer>
      )}
      {open?.what === 'menu' && only !== undefined && (
        <CardNodeMenu map={mapKey} node={only} root={root} x={open.x} y={open.y} onClose={close} />
      )}
    </div>
  );
}
