import type { EditCommand, GuestOption, GuestPicker, GuestTarget } from '@lumivane/core/channels';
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

/** The picker of a field like the page's, which stands unseen at its place; the page's own would miss a picture. */
export function openPicker(
  page: GuestPage,
  view: HTMLElement,
  picker: GuestPicker,
  at: { x: number; y: number },
): void {
  view.querySelector('input')?.remove();
  const field = Object.assign(document.createElement('input'), { className: 'guest-keys', tabIndex: -1 }, picker);
  field.style.translate = `${at.x}px ${at.y - 16}px`;
  field.oninput = () => void page.input({ pick: field.value });
  view.append(field);
  // An agent's click opens none: it is no act in this window.
  if (navigator.userActivation.isActive) field.showPicker();
}

/** A drop-down list of the page; the browser's own would be missing from a picture. */
export const listItems = (page: GuestPage, options: GuestOption[]): MenuItem[] =>
  options.flatMap(({ label, group, selected, disabled }, choose) => [
    ...(group && group !== options[choose - 1]?.group ? [{ heading: group }] : []),
    { id: `option ${choose}`, label, radio: true, checked: selected, disabled, run: () => void page.input({ choose }) },
  ]);
