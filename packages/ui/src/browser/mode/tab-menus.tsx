/*
 * Builds the menu of a tab and the menu of a tab group as plain lists of items. The tabs and
 * groups are read when the tab menu is built, so its labels, disabled flags and closing lists
 * describe that moment. Closing a group instead reads its tabs again on the click. Naming is left
 * to the `rename` callback, which receives a group's id.
 */
import { tx } from '@lumivane/core/i18n';
import { CARD_COLORS } from '../../kit/appearance/index.ts';
import type { MenuAction, MenuItem } from '../../kit/controls/index.ts';
import { ACTIONS, type ActionId } from '../tab-view/index.ts';
import {
  type BrowserTab,
  closeGroup,
  dissolveGroup,
  groupColor,
  groupTab,
  leaveTabs,
  mayLeaveTabs,
  openFrom,
  openTab,
  patchGroup,
  pinGroup,
  setTabGroup,
  type TabGroup,
  useTabs,
} from '../tabs/index.ts';

const SEPARATOR = { separator: true } as const;

/**
 * The label doubles as the id unless `more` brings another, which wins because it is spread last.
 * The entries for groups rely on that, since two groups may share a name.
 */
const item = (label: string, run: () => unknown, more?: Partial<MenuAction>): MenuAction => ({
  id: label,
  label,
  run,
  ...more,
});
const dot = (color: string) => <i className="web-dot" style={groupColor(color)} />;

/** `rename` asks for a group's name. */
export function tabMenu(tab: BrowserTab, rename: (group: string) => void): MenuItem[] {
  const { tabs, groups } = useTabs.getState();
  // Only a `can` that returns exactly false disables the item; an action without `can` stays
  // enabled.
  const action = (id: ActionId) =>
    item(ACTIONS[id].label(), () => ACTIONS[id].run(tab), { disabled: ACTIONS[id].can?.(tab) === false });
  // Closing many at once leaves what the user has pinned, and what stands beside a conversation.
  function closing(label: string, among: BrowserTab[]): MenuAction {
    // The clicked tab is itself among the kept ones, so the list for the right side may begin with
    // it.
    const isKept = ({ id, group, owner }: BrowserTab) =>
      id === tab.id || owner || groups.some((each) => each.fixed && each.id === group);
    const leaving = among.filter((other) => !isKept(other));
    // The ids are passed in reverse: leaving A, B and C gives C, B, A.
    const run = () => leaveTabs(...leaving.toReversed().map(({ id }) => id));
    return item(label, run, { disabled: leaving.length === 0 });
  }
  return [
    action('reload'),
    item(tx('复制标签页'), () => openFrom({ ...tab, ai: undefined, owner: undefined }, tab.url, false)),
    action('copyLink'),
    action('addToSet'),
    SEPARATOR,
    item(tx('放进新的组'), () => rename(groupTab(tab.id))),
    ...groups
      .filter(({ id }) => id !== tab.group)
      .map(({ id, name, color }) =>
        item(tx('放进「{name}」', { name: name || tx('未命名的组') }), () => setTabGroup(tab.id, id), {
          id,
          icon: dot(color),
        }),
      ),
    ...(tab.group ? [item(tx('从组里移出'), () => setTabGroup(tab.id, undefined))] : []),
    SEPARATOR,
    item(tx('关闭标签页'), () => leaveTabs(tab.id)),
    closing(tx('关闭其他标签页'), tabs),
    closing(tx('关闭右边的标签页'), tabs.slice(tabs.indexOf(tab))),
    action('reopen'),
  ];
}

export function groupMenu({ id, color, fixed }: TabGroup, rename: (group: string) => void): MenuItem[] {
  // All tabs of the group are put to `mayLeaveTabs` together, so one refusal leaves the whole
  // group open.
  async function close(): Promise<void> {
    const tabs = useTabs.getState().tabs.filter(({ group }) => group === id);
    if (await mayLeaveTabs(tabs.map((tab) => tab.id))) closeGroup(id);
  }
  return [
    item(tx('在组里新建标签页'), () => openTab('', { group: id })),
    item(tx('重命名'), () => rename(id)),
    item(tx('固定，并同步到其他设备'), () => pinGroup(id, !fixed), { checked: fixed }),
    SEPARATOR,
    ...CARD_COLORS.map(({ name, label }) =>
      item(label(), () => patchGroup(id, { color: name }), { icon: dot(name), radio: true, checked: name === color }),
    ),
    SEPARATOR,
    item(tx('解散这个组'), () => dissolveGroup(id)),
    item(tx('关闭这个组'), close),
  ];
}
