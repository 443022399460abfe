/*
 * Lets the user pick a split layout from a menu, marked while the chat area is split.
 */
import { tx } from '@lumivane/core/i18n';
import { Columns2 } from 'lucide-react';
import { MenuButton } from '../../../kit/controls/index.ts';
import { activeChat, blankChat, enterChat } from '../actions.ts';
import { LAYOUTS, type LayoutId } from './layouts.ts';
import { setVibeSplitLayout, useVibeSplitStore } from './store.ts';

export function SplitMenuButton() {
  const layout = useVibeSplitStore((split) => split.layout);
  // Unsplit, the button shows the two-column icon rather than the square that `one` has in the
  // menu.
  const LayoutIcon = layout === 'one' ? Columns2 : LAYOUTS[layout].icon;
  const items = () =>
    Object.entries(LAYOUTS).map(([id, { label, icon: ItemIcon }]) => ({
      id,
      label: label(),
      icon: <ItemIcon size={15} aria-hidden />,
      checked: id === layout,
      // The order matters: setting the layout may make a new pane's chat the active one, and
      // `activeChat()` must read it afterwards.
      run() {
        setVibeSplitLayout(id as LayoutId, blankChat);
        enterChat(activeChat());
      },
    }));
  return (
    <MenuButton label={tx('分屏')} marked={layout !== 'one'} items={items}>
      <LayoutIcon size={16} aria-hidden />
    </MenuButton>
  );
}
