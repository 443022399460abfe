/*
 * Checks the risk rules at three levels: single labels, single elements and programs, and whole
 * sequences of steps. The sequences are written as short lines, which judge turns into steps, runs
 * through checkSteps and boils down to strings such as "risky terminal". The last table covers
 * mouse actions, which go to terminalPointerRisky instead.
 */
import { describe, expect, it } from 'vitest';
import { isCommitLabel, isConfirmLabel, isPayLabel, isSecurityLabel, normLabel } from '../../ui-labels/index.ts';
import type { DesktopElement, DesktopStep, RiskCtx } from '../types.ts';
import { isCommandPalette, isRunCommandLabel, isTerminalEl } from './commands.ts';
import { isReplyOrOrderButton, isSearchField, isSecureNode } from './elements.ts';
import { isBrowserApp, isChatApp, isIdeApp, isTerminalApp } from './families.ts';
import { checkSteps, terminalPointerRisky } from './index.ts';

/**
 * The ref is "e" plus the name, and judge builds the same ref from a written step, so names within
 * one scenario must differ or the first match wins. The name key is left out when no name is
 * given, and more is spread last so that it can override anything.
 */
const el = (role: string, name?: string, more: Partial<DesktopElement> = {}): DesktopElement => ({
  ref: `e${name}`,
  role,
  ...(name !== undefined && { name }),
  ...more,
});
const field = (name?: string, more?: Partial<DesktopElement>) => el('textfield', name, more);
const button = (name: string) => el('button', name);

describe('labels', () => {
  // The rows cover a bracketed mnemonic that goes entirely, a bare "&" that goes alone, and
  // full-width letters with a double space that become plain ones with a single space.
  it.each([
    ['Save (&S)', 'Save'],
    ['&Delete', 'Delete'],
    ['Ｏｋ  now', 'Ok now'],
  ])('%s reads %s', (label, name) => expect(normLabel(label)).toBe(name));

  // A space parts one label from the next, so an underscore stands for a space within a label.
  // Most predicates get a row of hits and a row of near misses: "Empty Deleted Items" commits,
  // while "Deleted Items" is only the name of a folder.
  it.each([
    [isCommitLabel, '发送 删除 Ｏｋ Send Löschen Выйти Envoyer Empty_Deleted_Items 확인 Don’t_Save', true],
    [
      isCommitLabel,
      '已发送 最近删除 Payment_methods Deleted_Items Send_to_Back Выйти_из_режима 保存 Cancel Resend_time Sender',
      false,
    ],
    [isPayLabel, 'Pay_now 立即购买 結帳 支払う 결제 Kaufen Купить Checkout', true],
    [isPayLabel, 'Payment_methods 购买记录 支払履歴 결제_내역 método_de_pago Pays', false],
    [isSecurityLabel, '授权 Change_password 二段階認証 Konto_löschen авторизовать', true],
    [isSecurityLabel, '已授权 授权码 授权协议 авторизоваться Password Account', false],
    [isConfirmLabel, 'OK Submit 確定 送信 Absenden', true],
    [isConfirmLabel, 'Delete 未確定 送信済 Remove', false],
    [
      isRunCommandLabel,
      'Run ▶_Run Debug:_Start_Debugging Stop_and_Run 开始调试 Projekt_ausführen Build_Solution',
      true,
    ],
    [isRunCommandLabel, 'Run_Configurations... Stop 运行配置 Profile Runner Stop_Debugging', false],
  ] as const)('%o: %s is %s', (test, labels, expected) => {
    // Gathers the labels that were judged wrongly, so a failure lists all of them and not just the
    // first.
    const wrong = labels.split(' ').filter((label) => test(label.replaceAll('_', ' ')) !== expected);
    expect(wrong).toEqual([]);
  });
});

it('tells elements apart', () => {
  // One node for each way to be secure: a secret word in the name, one in the description, and a
  // state alone on a role that takes no text.
  const secure = [
    { role: 'textfield', name: '验证码' },
    { role: 'textfield', name: 'x', description: 'Your card number' },
    { role: 'group', name: 'x', states: ['protected'] },
  ];
  expect(secure.map((node) => isSecureNode(node))).toEqual([true, true, true]);
  // The same label on a button is no secret field, because a button neither has a text role nor
  // offers a typing action here.
  expect(isSecureNode({ role: 'button', name: '验证码' })).toBe(false);
  expect(['Search messages', 'Message', 'Reply to Anna'].map((name) => isSearchField(field(name)))).toEqual([
    true,
    false,
    false,
  ]);
  // A counter after the word must not hide a reply button, and "Order history" must not pass for
  // an order.
  expect(
    ['Reply (3)', 'Kommentar posten', 'Order', 'Order history'].map((name) => isReplyOrOrderButton(button(name))),
  ).toEqual([true, true, true, false]);
  // A file name and a search field that mention a terminal are the near misses here.
  const lines = ['Terminal 1, zsh', 'Python Console', 'terminal.log', 'Search terminal', 'Invite de la console'];
  expect(lines.map((name) => isTerminalEl(field(name)))).toEqual([true, true, false, false, true]);
  expect(isTerminalEl(field('Terminal', { secure: true }))).toBe(false);
  expect(isCommandPalette(field('Type the name of a command to run.'))).toBe(true);
  // Three ways in: the name once its suffix is gone, the bundle id under an unknown name, and an
  // id whose capitals differ from the pattern, which shows that case is ignored.
  expect([
    isIdeApp('Code.app'),
    isIdeApp('x', 'com.microsoft.VSCode'),
    isTerminalApp('Konsole Pro', 'com.apple.Terminal'),
  ]).toEqual([true, true, true]);
  expect([isChatApp('Microsoft Outlook'), isChatApp('计算器'), isBrowserApp('Chromium')]).toEqual([true, false, true]);
});

/** Steps such as `click 发送`, `type 名字 ← text` and `press return`, and what each is judged to be. */
function judge(app: string, elements: DesktopElement[], written: string[], ctx: RiskCtx = {}) {
  const steps = written.map((line): DesktopStep => {
    // The s flag lets the rest run over line breaks, which "type Message body ← a\nb" needs. A
    // line that doesn't start with a word would make the match null and throw.
    const [, action, rest = ''] = /^(\w+) ?(.*)$/s.exec(line)!;
    if (action === 'press') return { action, keys: rest };
    // Without an arrow text is undefined and the step gets no text key, as for a click. Only the
    // first two pieces are kept, so a typed text can't itself contain " ← ".
    const [name, text] = rest.split(' ← ');
    return { action: action as 'type', ref: `e${name}`, ...(text !== undefined && { text }) };
  });
  // All elements are in view unless the row's ctx says otherwise, since ctx is spread last. A ref
  // that fits no element gives undefined.
  const checks = checkSteps(steps, (ref) => elements.find((one) => one.ref === ref), app, { inView: elements, ...ctx });
  // Flags that are not set drop out, so a risky step with terminal set and pay unset reads "risky
  // terminal".
  return checks.map(({ risk, terminal, pay }) =>
    [risk, terminal && 'terminal', pay && 'pay'].filter(Boolean).join(' '),
  );
}

// Each row holds a title, the program, its elements, the steps, the context and one verdict per
// step. The steps of a row are judged in order and earlier ones count: in 微信, Return is normal
// after a click on the search field and risky after a click on the input. In 照片, Delete is risky
// while nothing is focused, then normal once the title field has been clicked, because it now
// edits text. After "New Terminal" even a plain letter is risky, although ctx still names the
// editor as focused.
it.each<[string, string, DesktopElement[], string[], RiskCtx, string[]]>([
  ['a dialog may take Return', '备忘录', [], ['press return'], { dialogOpen: true }, ['risky']],
  [
    'Space may press what Tab has reached',
    '表格',
    [button('发送'), button('删除')],
    ['press tab', 'press space'],
    {},
    ['normal', 'risky'],
  ],
  ['nothing loud is in view', '表格', [button('上一页')], ['press tab', 'press space'], {}, ['normal', 'normal']],
  ['a password field', '表格', [field('密码', { secure: true })], ['click 密码', 'press a'], {}, ['normal', 'secret']],
  ['text that runs on into it', '表格', [field('a'), field('b', { secure: true })], ['type a ← x\ty'], {}, ['secret']],
  ['buttons', '表格', [button('发送'), button('Order')], ['click 发送', 'click Order'], {}, ['risky', 'risky pay']],
  [
    'a menu that shares, and Return beside a button that replaces',
    '表格',
    [el('menubutton', 'Share'), button('Replace')],
    ['click Share', 'press return', 'click Replace'],
    {},
    ['normal', 'normal', 'risky'],
  ],
  [
    'a new terminal',
    'Code',
    [el('textarea', 'main.ts'), el('menuitem', 'New Terminal')],
    ['click New Terminal', 'press l', 'press return'],
    { focused: el('textarea', 'main.ts') },
    ['normal', 'risky terminal', 'risky terminal'],
  ],
  [
    'run keys',
    'Code',
    [el('textarea', 'main.ts')],
    ['type main.ts ← x', 'press f5', 'press cmd+shift+b'],
    {},
    ['normal', 'risky terminal', 'risky terminal'],
  ],
  [
    'run buttons',
    'Code',
    [button('Run and Debug'), el('link', 'Run Test'), el('treeitem', 'build')],
    ['click Run and Debug', 'click Run Test', 'click build'],
    {},
    ['risky terminal', 'risky terminal', 'normal'],
  ],
  [
    'writing notes',
    'Notebook',
    [el('textarea', 'text')],
    ['click text', 'press cmd+b', 'press a', 'press return'],
    {},
    ['normal', 'normal', 'normal', 'normal'],
  ],
  [
    'a script',
    'Script Editor',
    [el('textarea', 'text')],
    ['type text ← x', 'press cmd+r'],
    {},
    ['normal', 'risky terminal'],
  ],
  [
    'a console in a browser',
    'Safari',
    [field('Invite de la console')],
    ['type Invite de la console ← x', 'press return'],
    {},
    ['risky terminal', 'risky terminal'],
  ],
  ['a terminal', 'Terminal', [el('textarea', 'x')], ['type x ← ls'], {}, ['risky terminal']],
  [
    'sending by Return',
    '微信',
    [field('输入'), el('searchfield', '搜索')],
    ['click 搜索', 'press return', 'click 输入', 'press return'],
    {},
    ['normal', 'normal', 'normal', 'risky'],
  ],
  [
    'a message in any program',
    'Jami',
    [field('Message Anna'), button('➤'), field('Search messages')],
    ['click Search messages', 'press return', 'type Message Anna ← hi', 'press return', 'click ➤'],
    {},
    ['normal', 'normal', 'normal', 'risky', 'risky'],
  ],
  [
    'a message that is written already',
    'Firefox',
    [field('Nachricht schreiben', { value: 'hi' }), button('↑')],
    ['press return', 'click ↑'],
    {},
    ['risky', 'risky'],
  ],
  [
    'a letter, and signs where nobody writes to anybody',
    'Notebook',
    [field('Message body'), button('➤'), field('Message Anna')],
    ['click ➤', 'type Message body ← a\nb', 'press return'],
    {},
    ['normal', 'normal', 'normal'],
  ],
  ['shortcuts that send', 'Mail', [field('x')], ['press cmd+shift+d'], {}, ['risky']],
  [
    'Delete in a program that throws away',
    '照片',
    [field('标题')],
    ['press delete', 'click 标题', 'press delete'],
    {},
    ['risky', 'normal', 'normal'],
  ],
  [
    'a field whose window has a button to submit',
    '表格',
    [field('名字'), button('提交')],
    ['click 名字', 'press return'],
    {},
    ['normal', 'risky'],
  ],
])('%s', (_, app, elements, steps, ctx, expected) => {
  expect(judge(app, elements, steps, ctx)).toEqual(expected);
});

// The columns are program, action, element under the pointer, whether it is a drop, platform and
// verdict. A right click in Code counts on win32 but not on darwin, and a drop there counts unless
// it lands on a known tree item. In Finder the element's name alone decides.
it.each([
  ['Terminal', 'right_click', undefined, false, 'darwin', true],
  ['Code', 'right_click', undefined, false, 'darwin', false],
  ['Code', 'right_click', undefined, false, 'win32', true],
  ['Code', 'drag', undefined, true, 'darwin', true],
  ['Code', 'drag', el('treeitem', 'a.ts'), true, 'darwin', false],
  ['Finder', 'drag', field('Terminal 1, zsh'), true, 'darwin', true],
] as const)('the mouse in %s: %s', (app, action, element, isDrop, platform, expected) => {
  expect(terminalPointerRisky(app, undefined, action, element, isDrop, platform)).toBe(expected);
});
