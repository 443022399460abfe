/*
 * Turns the tree of a window's UI into short text for the model and into maps that find elements
 * and their places by ref. `compactSnapshot` first judges the whole tree for an address form, then
 * walks it from the top, filling the text lines, the maps and the list of shown elements together.
 * What a secret field holds is replaced in `elementOf`, before anything is stored. In the end only
 * the text is cut to length; the maps and the list keep what was walked.
 */
import type { Rect } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { quoted } from './errors.ts';
import { isAddressForm, isSecureNode } from './risk/index.ts';
import { parseRef } from './steps.ts';
import type { AdNode, AdSnapshotData } from './tool.ts';
import type { DesktopElement } from './types.ts';

const LONGEST = 12_000;
const LONGEST_NAME = 200;
/**
 * The walks over the tree all stop below this depth, so what lies deeper is missing from the text
 * and the maps alike.
 */
const DEEPEST = 60;
/** They say nothing that their role and actions don't. */
const USUAL = ['enabled', 'focusable', 'visible'];

export interface CompactSnapshot {
  text: string;
  elements: Map<string, DesktopElement>;
  /** Those and the mere texts between them, which have no `ref`, in their order. */
  shown: DesktopElement[];
  /**
   * Has no entry for an element whose node came without bounds.
   */
  bounds: Map<string, Rect>;
}

const short = (text: string) => {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > LONGEST_NAME ? `${line.slice(0, LONGEST_NAME)}…` : line;
};

/** Stands for whatever a secret field holds, which goes no further than here. */
const HIDDEN = '•••';

function elementOf(ref: string, node: AdNode, isSecure: boolean): DesktopElement {
  const { role = '', name, states = [], available_actions: actions = [] } = node;
  // An empty secret field stays empty, so that `line` can still tell a filled one from one that
  // waits for input.
  const value = isSecure && node.value ? HIDDEN : node.value;
  return {
    ref,
    role,
    ...(name && { name }),
    ...(value !== undefined && value !== '' && { value: String(value) }),
    ...(states.length > 0 && { states }),
    ...(isSecure && { secure: true }),
    ...(actions.length > 0 && { actions }),
    // The tool has one role for both kinds of fields.
    ...((role === 'textarea' || /[\r\n]/.test(String(value ?? ''))) && { multiline: true }),
  };
}

function line({ ref, role, name, value, states = [], secure }: DesktopElement): string {
  const shown = secure ? value && mt('（已填）', '(filled)') : value && value !== name && `= ${quoted(short(value))}`;
  const notable = states.filter((state) => !USUAL.includes(state));
  return [ref, role, name && quoted(short(name)), shown, notable.length > 0 && `[${notable.join(', ')}]`]
    .filter(Boolean)
    .join(' ');
}

const nodesIn = (node: AdNode, depth = 0): AdNode[] =>
  depth > DEEPEST ? [] : [node, ...(node.children ?? []).flatMap((child) => nodesIn(child, depth + 1))];

/** A reading as the model gets it, with every element that can be acted on. */
export function compactSnapshot({ snapshot_id, app, window, tree, complete }: AdSnapshotData): CompactSnapshot {
  const elements = new Map<string, DesktopElement>();
  const bounds = new Map<string, Rect>();
  const all: DesktopElement[] = [];
  const lines: string[] = [];
  // Must be known before the walk, because the meaning of one field depends on the others: a PIN
  // code beside street and city is a postal one.
  const inAddress = tree !== undefined && isAddressForm(nodesIn(tree));

  // `above` is the nearest name higher up, and `isHidden` tells that a secret field is among the
  // ancestors.
  function walk(node: AdNode, depth: number, above: string, isHidden = false): void {
    if (depth > DEEPEST) return;
    const ref = parseRef(node.ref_id)?.ref;
    const { role = '', name = '', value } = node;
    const isSecure = isSecureNode(node, inAddress);
    if (ref) {
      const element = elementOf(ref, node, isSecure);
      elements.set(ref, element);
      all.push(element);
      if (node.bounds) bounds.set(ref, node.bounds);
      lines.push(line(element));
    } else {
      // A text named `Total` with the value `12` gives `Total 12`; when both are the same it is
      // told once.
      const told = short([name, value !== name && value].filter(Boolean).join(' '));
      // Most texts only repeat the name of what they label.
      if (told && told !== above && !isHidden && !isSecure) {
        all.push({ ref: '', role, name: told });
        lines.push(`${role} ${quoted(told)}`);
      }
    }
    // What is typed into a field may be a text of its own below it.
    const hides = isHidden || isSecure;
    // A node without a name hands down the name it was given, so a label is recognised through
    // unnamed groups as well.
    for (const child of node.children ?? []) walk(child, depth + 1, short(name) || above, hides);
  }
  if (tree) walk(tree, 0, short(window?.title ?? ''));

  let size = 0;
  // Finds the first line that no longer fits, each counted with its line break. Lines of 7,000 and
  // 6,000 characters make 7,001 and then 13,002, so the second is left out; -1 means that all fit.
  const kept = lines.findIndex((text) => {
    size += text.length + 1;
    return size > LONGEST;
  });
  const shown = kept < 0 ? lines : lines.slice(0, kept);
  const place = window?.id ? `${mt('窗口', 'window')} ${window.id} ${quoted(window.title ?? '')}` : undefined;
  const rest = lines.length - shown.length;
  const text = [
    [`${mt('快照', 'Snapshot')} ${snapshot_id}`, app, place].filter(Boolean).join(' · '),
    ...shown,
    ...(rest > 0 ? [mt(`……还有 ${rest} 项：用 root 读其中一部分`, `…${rest} more: read a part of it with root`)] : []),
    ...(complete === false ? [mt('（界面没有读全）', '(The UI was not read completely)')] : []),
  ].join('\n');
  return { text, elements, shown: all, bounds };
}

const DIALOGS = ['sheet', 'dialog', 'alert', 'alertdialog', 'systemdialog'];

/**
 * Spaces and underscores are dropped, so `Alert Dialog` and `alert_dialog` both count as
 * `alertdialog`.
 */
export const hasDialog = ({ role = '', children = [] }: AdNode, depth = 0): boolean =>
  DIALOGS.includes(role.toLowerCase().replace(/[\s_]/g, '')) ||
  (depth < DEEPEST && children.some((child) => hasDialog(child, depth + 1)));
