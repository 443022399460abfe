import type { EditCommand, GuestOption, GuestTarget } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { copyText, type MenuAction, type MenuItem } from '../../kit/controls/index.ts';
import type { GuestPage } from './page.ts';

/** The place's own items come first. */
export function contextItems(page: GuestPage, target: GuestTarget, own: MenuItem[]): MenuItem[] {
  const { link, image, selection, editable } = target;
  const { canBack, canForward } = page.store.getState();
  const item = (label: string, run: () => unknown, disabled = false): MenuAction => ({
    id: label,
    label,
    run,
    disabled,
  });
  const edit = (label: string, command: EditCommand, disabled?: boolean) =>
    item(label, () => page.input({ command }), disabled);
  const paste = async () => page.input({ paste: { text: await navigator.clipboard.readText(), html: '' } });
  const groups: (MenuItem | false | '')[][] = [
    own,
    [link && item(tx('复制链接'), () => copyText(link)), image && item(tx('复制图片地址'), () => copyText(image))],
    editable
      ? [
          edit(tx('剪切'), 'cut', !selection),
          edit(tx('复制'), 'copy', !selection),
          item(tx('粘贴'), paste),
          edit(tx('全选'), 'selectAll'),
        ]
      : [selection && edit(tx('复制'), 'copy')],
    link || image || selection || editable
      ? []
      : [
          item(tx('后退'), () => page.order({ go: -1 }), !canBack),
          item(tx('前进'), () => page.order({ go: 1 }), !canForward),
          item(tx('重新加载'), () => page.reload()),
        ],
  ];
  return groups
    .map((group) => group.filter((entry) => typeof entry === 'object'))
    .filter((group) => group.length > 0)
    .flatMap((group, at) => (at > 0 ? [{ separator: true as const }, ...group] : group));
}

/** A drop-down list of the page; the browser's own would be missing from a picture. */
export const listItems = (page: GuestPage, options: GuestOption[]): MenuItem[] =>
  options.flatMap(({ label, group, selected, disabled }, choose) => [
    ...(group && group !== options[choose - 1]?.group ? [{ heading: group }] : []),
    { id: `option ${choose}`, label, radio: true, checked: selected, disabled, run: () => void page.input({ choose }) },
  ]);
