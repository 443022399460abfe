import type { MenuItem } from '../types.ts';

/** A menu whose entries are known by numbers, as systems outside this process need them. */
export interface NumberedItem extends Omit<MenuItem, 'items' | 'click'> {
  id: number;
  items: NumberedItem[];
}

export interface NumberedMenu {
  items: NumberedItem[];
  click(id: number): void;
}

export function numberMenu(menu: MenuItem[]): NumberedMenu {
  const clicks: (MenuItem['click'] | undefined)[] = [undefined];
  const number = ({ items = [], click, ...item }: MenuItem): NumberedItem => {
    const id = clicks.push(click) - 1;
    return { ...item, id, items: items.map(number) };
  };
  return { items: menu.map(number), click: (id) => clicks[id]?.() };
}
