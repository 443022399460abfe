/*
 * Sorts accessibility nodes and desktop elements by role, states, actions and label wording:
 * secret fields, text inputs, message and search fields, and buttons that commit something. Roles
 * are lowercased before they are compared, so the role lists must hold lowercase names. The node
 * checks build up to isAddressForm, while isRiskyEl and loudEl both go through isGrave and differ
 * in the word list they hand it.
 */
import {
  either,
  exactly,
  isAddressLabel,
  isCommitLabel,
  isLoudLabel,
  isMessageLabel,
  isOrderWord,
  isReplyWord,
  isSearchLabel,
  isSecretLabel,
  isSecurityLabel,
  isWordless,
  normLabel,
  PIN_CODE,
  PLACE_FIELD,
} from '../../ui-labels/index.ts';
import type { AdNode } from '../tool.ts';
import type { DesktopElement } from '../types.ts';

type Element = DesktopElement | undefined;

const SECURE = ['securetextfield', 'passwordfield', 'password', 'passwordbox'];
const TEXT = [
  'textfield',
  'securetextfield',
  'textarea',
  'textbox',
  'searchfield',
  'combobox',
  'edit',
  'passwordfield',
];
const SINGLE_LINE = ['textfield', 'searchfield', 'combobox', ...SECURE];

export const roleOf = (element: Element): string => element?.role.toLowerCase() ?? '';

/**
 * A state alone is enough: a group marked protected counts as masked although its role is no
 * password role.
 */
const isMasked = ({ role = '', states = [] }: AdNode) =>
  SECURE.includes(role.toLowerCase()) || states.includes('secure') || states.includes('protected');
/**
 * The role or an offered action will do, so a control with an unlisted role still counts when it
 * offers SetValue.
 */
const takesText = ({ role = '', available_actions = [] }: AdNode) =>
  TEXT.includes(role.toLowerCase()) || ['SetValue', 'TypeText'].some((action) => available_actions.includes(action));
const labelOf = ({ name, description }: AdNode) => [name, description].filter(Boolean).join(' ');
/**
 * The match gives way to a space, so the words on either side don't run together.
 */
const withoutPinCode = (label: string) => label.replace(PIN_CODE, ' ');

/** Whether a node takes a password, a code or a card number. In an address, a PIN code is a postal one. */
export function isSecureNode(node: AdNode, inAddress = false): boolean {
  // Only the label test is softened in an address; a masked node stays secure whatever its label
  // says.
  const label = inAddress ? withoutPinCode(labelOf(node)) : labelOf(node);
  return isMasked(node) || (takesText(node) && isSecretLabel(label));
}

/** Whether the fields of a window ask for an address, and for no secret. */
export function isAddressForm(nodes: readonly AdNode[]): boolean {
  // An empty list is no address form, since some() finds no place field in it. One masked field
  // rules out the whole window.
  const fields = nodes.filter((node) => isMasked(node) || takesText(node));
  return fields.some((node) => PLACE_FIELD.test(labelOf(node))) && !fields.some((node) => isSecureNode(node, true));
}

export const isTextInput = (element: Element): boolean =>
  Boolean(element && (element.secure || TEXT.includes(roleOf(element)) || element.actions?.includes('TypeText')));

const BODY = exactly(
  either(`
    message body, document content, rich text editor, page content, 正文, 邮件正文, 郵件內文, 文档内容, 本文, メッセージ本文, 본문
    메시지 본문, cuerpo del mensaje, corps du message, текст письма, nachrichtentext, textkörper, corpo da mensagem`),
);

/**
 * Closing punctuation goes before the match, so "Message body:" reads like "Message body".
 */
const isBodyName = (name?: string) => BODY.test(normLabel(name).replace(/[\s.…:：]+$/, ''));
const isBodyField = (element: Element) => roleOf(element) === 'textfield' && isBodyName(element?.name);

/** Return in it sends, whatever the program. In a letter it begins a new line. */
export const isMessageField = (element: Element): boolean =>
  isTextInput(element) && isMessageLabel(element?.name) && !isBodyName(element?.name);

/**
 * A line break already in the value shows that the field holds several lines, even when multiline
 * is unset.
 */
export const isSingleLineField = (element: Element): boolean =>
  SINGLE_LINE.includes(roleOf(element)) &&
  !element?.multiline &&
  !/[\r\n]/.test(element?.value ?? '') &&
  !isBodyField(element);

/**
 * The message check wins over a search role.
 */
export const isSearchField = (element: Element): boolean =>
  !isMessageLabel(element?.name) && (roleOf(element).includes('search') || isSearchLabel(element?.name));

export const isAddressBar = (element: Element): boolean => isAddressLabel(element?.name);

export const isButton = (element: Element): boolean => roleOf(element).includes('button');

/** Such as the arrow beside a message. */
export const isUnnamedButton = (element: Element): boolean =>
  /button|image|link|group/.test(roleOf(element)) && isWordless(element?.name) && isWordless(element?.value);
const isPlainButton = (element: Element) => isButton(element) && !/popup|menu/.test(roleOf(element));

export const isOrderButton = (element: Element): boolean =>
  isPlainButton(element) && (isOrderWord(element?.name) || isOrderWord(element?.value));

export const isReplyOrOrderButton = (element: Element): boolean =>
  isOrderButton(element) || (isPlainButton(element) && (isReplyWord(element?.name) || isReplyWord(element?.value)));

/**
 * Labels count whatever the role, in name or value; reply and order words count only on a plain
 * button.
 */
const isGrave = (element: Element, commits: (label?: string) => boolean) =>
  [element?.name, element?.value].some((label) => commits(label) || isSecurityLabel(label)) ||
  isReplyOrOrderButton(element);

/** A button that opens a menu, such as "Share", does nothing else yet. */
const opensMenu = (element: Element) => /popup|menu(?!item)/.test(roleOf(element));

/**
 * A menubutton "Share" is held to isLoudLabel, while a menuitem fails the (?!item) test and gets
 * the isCommitLabel list.
 */
export const isRiskyEl = (element: Element): boolean =>
  isGrave(element, opensMenu(element) ? isLoudLabel : isCommitLabel);

/** What Return or Space could press with effect. */
export const loudEl = (element: Element): boolean => !isTextInput(element) && isGrave(element, isLoudLabel);
