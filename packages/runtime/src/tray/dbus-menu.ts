/*
 * Answers a desktop's questions about the tray's menu in the form of the D-Bus menu interface.
 * `setMenu` numbers the entries and puts them in place of the old ones; the service's methods read
 * that shared menu at the time of each call, so the service is offered once and outlives any
 * change. Clicks come back as events with an entry's number and go to the handler that the current
 * menu holds for it.
 */
import { Variant } from '@jellybrick/dbus-next';
import type { Service } from '../session-bus/index.ts';
import { type NumberedItem, type NumberedMenu, numberMenu } from './menu.ts';

type Properties = Record<string, Variant>;
type Layout = [number, Properties, Variant[]];

const properties = ({ label = '', kind, checked, disabled, items }: NumberedItem): Properties => ({
  // An underscore alone would mark the next letter.
  label: new Variant('s', label.replaceAll('_', '__')),
  enabled: new Variant('b', !disabled),
  ...(kind === 'separator' && { type: new Variant('s', 'separator') }),
  ...(kind === 'check' && {
    'toggle-type': new Variant('s', 'checkmark'),
    'toggle-state': new Variant('i', checked ? 1 : 0),
  }),
  ...(items.length > 0 && { 'children-display': new Variant('s', 'submenu') }),
});

/**
 * Children are wrapped in variants because the signature declares them as `av`, which lets the
 * structure nest to any depth.
 */
const layout = (item: NumberedItem): Layout => [
  item.id,
  properties(item),
  item.items.map((child) => new Variant('(ia{sv}av)', layout(child))),
];

/** The tray's menu as desktops read it over D-Bus. */
export function menuService() {
  let menu: NumberedMenu = numberMenu([]);
  let revision = 0;

  // Number 0 stands for the menu itself, as entries count from 1. A number that isn't found, such
  // as one from a menu since replaced, gives the root as well.
  const find = (id: number): NumberedItem => {
    const root: NumberedItem = { id: 0, items: menu.items };
    const search = (item: NumberedItem): NumberedItem | undefined =>
      item.id === id ? item : item.items.map(search).find(Boolean);
    return search(root) ?? root;
  };
  // Other kinds of event, such as hovering, are ignored.
  const click = (id: number, kind: string) => {
    if (kind === 'clicked') menu.click(id);
  };

  const service: Service = {
    name: 'com.canonical.dbusmenu',
    properties: {
      Version: ['u', () => 3],
      Status: ['s', () => 'normal'],
      TextDirection: ['s', () => 'ltr'],
      IconThemePath: ['as', () => []],
    },
    methods: {
      GetLayout: ['u(ia{sv}av)', (parent: number) => [revision, layout(find(parent))]],
      GetGroupProperties: ['a(ia{sv})', (ids: number[]) => [ids.map((id) => [id, properties(find(id))])]],
      GetProperty: ['v', (id: number, name: string) => [properties(find(id))[name] ?? new Variant('s', '')]],
      Event: [
        '',
        (id: number, kind: string) => {
          click(id, kind);
          return [];
        },
      ],
      EventGroup: [
        'ai',
        (events: [number, string][]) => {
          for (const [id, kind] of events) click(id, kind);
          return [[]];
        },
      ],
      AboutToShow: ['b', () => [false]],
      AboutToShowGroup: ['aiai', () => [[], []]],
    },
  };
  /** Gives the number of the change, which desktops are told. */
  const setMenu = (items: Parameters<typeof numberMenu>[0]) => {
    // The number grows with each menu: the first one set gets 1, and `GetLayout` reports the same
    // number with the entries.
    menu = numberMenu(items);
    return ++revision;
  };
  return { service, setMenu };
}
