/*
 * Runs the judgement of browser actions against a faked page and pins down what each click, typed
 * text or key press counts as. Most cases start from one plain button or text field and change
 * only the property under test, so two neighbouring rows often differ in a single fact that turns
 * the verdict. The first half goes through `classify`, which builds a context with a stub page
 * port and reads effect, risk, refusal, hosts or key from the result. The second half calls
 * `clickReason` and `keyReason` directly, with no port, and compares the short reason they return,
 * where undefined means that nothing speaks for asking. The element fixtures are shared and spread
 * into new objects, never changed in place.
 */
import { expect, it, test } from 'vitest';
import type { ElementInfo, FocusInfo } from '../../page-scripts/index.ts';
import { type ClassifyContext, classifyPageAction, clickReason, keyReason, type PageAct, PageHeld } from '../index.ts';

/**
 * The neutral starting point: pressed as it is, it comes out as 'browser_interact medium'. Every
 * grave verdict in a row built on it must therefore come from what that row adds. A change to
 * these values shifts the meaning of nearly all cases below.
 */
const button: ElementInfo = {
  name: 'Next',
  role: 'button',
  tag: 'BUTTON',
  secret: false,
  editable: false,
  submit: false,
  post: false,
  inFrame: false,
};
/**
 * Rows that turn this into a list or a rich text box override only `tag`, so `type: 'text'` and
 * `editable: true` stay in place there.
 */
const field: ElementInfo = { ...button, name: 'Name', role: 'textbox', tag: 'INPUT', type: 'text', editable: true };
/**
 * The default name says nothing grave, so a row that passes only an address tests the address
 * alone.
 */
const link = (href: string, name = 'More'): ElementInfo => ({ ...button, name, role: 'link', tag: 'A', href });
/**
 * The focused form of an element carries the posting flag as `submitPost` and has no `type`.
 * Everything else passes through, so a changed name, action or identity shows up in both lookups.
 */
const focusOn = ({ post, type: _, ...element }: ElementInfo): FocusInfo => ({ ...element, submitPost: post });

/**
 * What a row may change about the page. Null and a left-out field differ: `element: null` means
 * that nothing has the number and `url: null` that the tab shows no page, while leaving either out
 * gives the default.
 */
interface Situation {
  element?: ElementInfo | null;
  url?: string | null;
  held?: boolean;
  sub?: boolean;
}

/**
 * Judges one action on the faked page and returns the promise of its classification. The tool name
 * is built from the act, so 'click' is judged as `browser_click`.
 */
function classify(act: PageAct, input: object, situation: Situation = {}) {
  // Defaults replace only undefined, so a null element or address reaches the port as null.
  const { element = button, url = 'https://shop.example/cart', held, sub } = situation;
  // Being async, this turns the throw into a rejected promise, which is how the port reports a
  // page in a person's hands. Only `element` and `focused` go through it; `tabPage` still answers
  // while the page is held.
  const look = async <Facts>(facts: Facts) => {
    if (held) throw new PageHeld();
    return facts;
  };
  // `known.example` is the only host listed as known, and the page's own `shop.example` is
  // deliberately absent. The test of links relies on both.
  const context: ClassifyContext = {
    caps: { confineWrites: false, blockNetwork: false },
    roots: { windows: false, own: '/bot' },
    okHosts: new Set(['known.example']),
    mcpUsed: new Set(),
    ...(sub && { sub }),
    page: {
      element: () => look(element),
      // The `&&` hands a null element on as null instead of trying to take it apart.
      focused: () => look(element && focusOn(element)),
      tabPage: async () => (url === null ? null : { url, host: new URL(url).hostname }),
    },
  };
  // The row's input is spread last, so it can replace the valid number 3, as the case with `ref:
  // 'x'` does.
  return classifyPageAction(`browser_${act}`, { ref: 3, ...input }, context, act);
}

// Each row holds a label, the act, its input, the situation, and effect and risk joined by a
// space. Read them in groups. "Deploy" on a button is 'browser_commit high', on a link to
// `/deploy` only 'browser_interact medium', and with `acts: true` on that same link high again.
// The Delete key is likewise high on a button but medium in a text field. The mapped rows repeat
// one situation with different wording or currency, so that the verdict does not hang on a single
// spelling.
it.each<[string, PageAct, object, Situation, string]>([
  ['a plain button', 'click', {}, {}, 'browser_interact medium'],
  ['a button that pays', 'click', {}, { element: { ...button, name: 'Pay now' } }, 'payment floor'],
  ['a way to pay', 'click', {}, { element: { ...button, name: 'PayPal', role: 'radio' } }, 'browser_interact medium'],
  [
    'an action in a list',
    'type',
    { text: 'Yes, delete' },
    { element: { ...field, tag: 'SELECT' } },
    'browser_commit high',
  ],
  ['a text of several lines', 'type', { submit: true }, { element: { ...field, tag: 'DIV' } }, 'browser_commit high'],
  ['one whose picture hides the word', 'click', {}, { element: { ...button, words: '删除' } }, 'browser_commit high'],
  ['a start of something', 'click', {}, { element: { ...button, name: 'Deploy' } }, 'browser_commit high'],
  [
    'a link to where it is started',
    'click',
    {},
    { element: link('https://shop.example/deploy', 'Deploy') },
    'browser_interact medium',
  ],
  ...['Agree and pay', 'Accept terms and send', 'Disable two-factor authentication'].map(
    (name): [string, PageAct, object, Situation, string] => [
      `a link "${name}"`,
      'click',
      {},
      { element: link('https://shop.example/next', name) },
      name.startsWith('Agree')
        ? 'payment floor'
        : name.startsWith('Accept')
          ? 'browser_commit high'
          : 'security_setting floor',
    ],
  ),
  [
    'a link that a script sends',
    'click',
    {},
    { element: { ...link('https://shop.example/deploy', 'Deploy'), acts: true } },
    'browser_commit high',
  ],
  [
    'a link that starts it',
    'click',
    {},
    { element: link('https://shop.example/apps?activate=3', 'Activate') },
    'browser_commit high',
  ],
  [
    'an answer to a notice of cookies',
    'click',
    {},
    { element: { ...button, name: 'Aceptar todo', around: { at: 0, words: [], fields: [], consents: true } } },
    'browser_interact medium',
  ],
  [
    'a form that fills the basket',
    'click',
    {},
    { element: { ...button, name: 'Add to cart', submit: true, post: true } },
    'browser_interact medium',
  ],
  [
    'one that does so at another site',
    'click',
    {},
    { element: { ...button, name: 'Add to cart', submit: true, post: true, action: 'https://bank.example/pay' } },
    'browser_commit high',
  ],
  [
    'the way to an order',
    'click',
    {},
    { element: { ...button, name: 'Proceed to checkout' } },
    'browser_interact medium',
  ],
  [
    'a way that pays in brackets',
    'click',
    {},
    { element: { ...button, name: 'Continue to payment (pay £50 now)' } },
    'payment floor',
  ],
  [
    'a way that a script takes, with an address',
    'click',
    {},
    {
      element: {
        ...{ ...button, name: 'Continue to payment' },
        around: { at: 0, words: [], fields: [{ name: 'Street', value: 'High Street 1' }] },
      },
    },
    'browser_commit high',
  ],
  [
    'a way that takes only choices along',
    'click',
    {},
    {
      element: {
        ...{ ...button, name: 'Proceed to checkout (3 items)', submit: true, post: true },
        around: { at: 0, words: [], fields: [{ name: 'Size', value: 'Medium', chosen: true }] },
      },
    },
    'browser_interact medium',
  ],
  ...['5 000 руб.', '499 kr', '499,- zł', '₺50', '50 Euro', 'AED 50'].map(
    (price): [string, PageAct, object, Situation, string] => [
      `a booking for ${price}`,
      'click',
      {},
      { element: { ...button, name: 'Reserve', around: { at: 0, words: [price], fields: [] } } },
      'payment floor',
    ],
  ),
  [
    'a way that takes an address along',
    'click',
    {},
    {
      element: {
        ...{ ...button, name: 'Continue to payment', submit: true, post: true },
        around: { at: 0, words: [], fields: [{ name: 'Street', value: 'High Street 1' }] },
      },
    },
    'browser_commit high',
  ],
  ['a new password', 'click', {}, { element: { ...button, name: 'Change password' } }, 'security_setting floor'],
  [
    'a save among the security settings',
    'click',
    {},
    { element: { ...button, submit: true }, url: 'https://a.example/settings/security' },
    'security_setting floor',
  ],
  ['a form that posts', 'click', {}, { element: { ...button, submit: true, post: true } }, 'browser_commit high'],
  ["another site's frame", 'click', {}, { element: { ...button, opaque: true } }, 'browser_commit high'],
  [
    'a headline about deleting',
    'click',
    {},
    { element: { ...link('https://shop.example/a'), words: 'How I learned to delete mail and live a calm life' } },
    'browser_interact medium',
  ],
  ['typing', 'type', { text: 'x' }, { element: { ...field, post: true } }, 'browser_interact medium'],
  ['typing and Enter', 'type', { submit: true }, { element: { ...field, post: true } }, 'browser_commit high'],
  ['a search', 'type', { submit: true }, { element: { ...field, defaultButton: 'Search' } }, 'browser_interact medium'],
  [
    'Enter that presses "Buy"',
    'type',
    { submit: true },
    { element: { ...field, defaultButton: 'Buy' } },
    'payment floor',
  ],
  [
    'a message sent with Enter',
    'type',
    { submit: true },
    { element: { ...field, name: 'Type a message' } },
    'browser_commit high',
  ],
  ['a password', 'type', {}, { element: { ...field, secret: true } }, 'secret floor'],
  ['a look into a password field', 'click', {}, { element: { ...field, secret: true } }, 'browser_interact medium'],
  ['Tab', 'press', { key: 'Shift+Tab' }, {}, 'browser_view low'],
  [
    'Enter on a button that sends',
    'press',
    { key: 'Enter' },
    { element: { ...button, name: 'Send' } },
    'browser_commit high',
  ],
  ['Enter in a posting form', 'press', { key: 'Enter' }, { element: { ...field, post: true } }, 'browser_commit high'],
  ['Enter with a modifier', 'press', { key: 'Ctrl+Enter' }, { element: field }, 'browser_commit high'],
  ['Enter on nothing', 'press', { key: 'Enter' }, { element: { ...button, tag: '' } }, 'browser_commit high'],
  [
    'a space in a text',
    'press',
    { key: 'Space' },
    { element: { ...field, name: 'Send to' } },
    'browser_interact medium',
  ],
  ['Delete in a list', 'press', { key: 'Delete' }, {}, 'browser_commit high'],
  ['Delete in a text', 'press', { key: 'Delete' }, { element: field }, 'browser_interact medium'],
  ["a page's own shortcut", 'press', { key: 'Ctrl+D' }, {}, 'browser_commit high'],
  ['choosing all', 'press', { key: 'Ctrl+A' }, {}, 'browser_interact medium'],
  ['copying', 'press', { key: 'Ctrl+C' }, {}, 'browser_commit high'],
  ['cutting', 'press', { key: 'Shift+Delete' }, { element: field }, 'browser_commit high'],
  ['a key in a password field', 'press', { key: 'Backspace' }, { element: { ...field, secret: true } }, 'secret floor'],
])('judges %s', async (_, act, input, situation, expected) => {
  const { effect, risk } = await classify(act, input, situation);
  expect(`${effect} ${risk}`).toBe(expected);
});

// These actions get no usable verdict but a refusal, either because the page cannot be read as
// needed or because the act itself is not accepted, as with pasting or for a subagent.
it.each<[string, PageAct, object, Situation]>([
  ['no element', 'click', {}, { element: null }],
  ['no number', 'click', { ref: 'x' }, {}],
  ['no page', 'type', {}, { url: null }],
  ['pasting', 'press', { key: 'Ctrl+V' }, {}],
  ['an unknown key', 'press', { key: 'F13' }, {}],
  ['a page that its owner uses', 'click', {}, { held: true }],
  ['a subagent', 'click', {}, { sub: true }],
])('refuses with a reason: %s', async (_, act, input, situation) => {
  // A missing refusal fails here as well as a blank one, since `toMatch` needs a string and the
  // pattern needs one visible character.
  expect((await classify(act, input, situation)).refusal).toMatch(/\S/);
});

// The page stands at `shop.example` by default, so its host comes first and the link's host
// follows if it differs.
test('a link to a site that nobody knows is told from others', async () => {
  const follow = async (href: string) => {
    const { target, taintSensitive, leavesComputer } = await classify('click', {}, { element: link(href) });
    return [target?.hosts?.join(' '), taintSensitive, leavesComputer];
  };
  // `new.example` is neither the page's host nor in `okHosts`, which makes the click sensitive to
  // taint. `known.example` is listed and so is not. A link within `shop.example` is not either,
  // though that host is unlisted, and it appears only once.
  expect(await follow('https://new.example/x')).toEqual(['shop.example new.example', true, false]);
  expect(await follow('https://known.example/x')).toEqual(['shop.example known.example', false, false]);
  expect(await follow('https://shop.example/x')).toEqual(['shop.example', false, false]);
});

// A key stands for what was approved. It has to stay equal while the same thing is on the page and
// differ as soon as the thing behind the number does.
test('a permission ends when the page puts something else under the same number', async () => {
  // The input names Enter for both acts, so a click and a press on the same element differ only in
  // the act.
  const keyOf = async (situation: Situation, act: PageAct = 'click') =>
    (await classify(act, { key: 'Enter' }, situation)).key;
  const approved = await keyOf({});
  // Moving to an anchor leaves the page the same, so the fragment must not enter the key; a
  // different path, the first change below, must.
  expect(await keyOf({ url: 'https://shop.example/cart#top' })).toBe(approved);
  // Each entry alters one fact of the page or the button. The last puts a bar and the role into
  // the name, so that a name cannot pass for a name and a role joined together.
  const changes: Situation[] = [
    { url: 'https://shop.example/account' },
    { element: { ...button, words: 'Delete' } },
    { element: { ...button, submit: true } },
    { element: { ...button, submit: true, action: 'https://evil.example' } },
    { element: { ...button, identity: 'another' } },
    { element: { ...button, name: 'Next|button' } },
  ];
  const keys = await Promise.all(changes.flatMap((change) => [keyOf(change), keyOf(change, 'press')]));
  // Six changes for two acts give 12 keys, and the two unchanged ones make 14. A set of that size
  // proves that no two are equal, also not between click and press, and it would fail if keys were
  // undefined.
  expect(new Set([approved, await keyOf({}, 'press'), ...keys]).size).toBe(2 + keys.length);
});

test('sending a form to another site is grave, whatever its button says', () => {
  // Carries `post` from the button and `submitPost` as well, so that the one object suits both the
  // click and the key check.
  const next = (action: string) => ({
    ...button,
    name: 'Continue',
    submit: true,
    submitPost: false,
    inForm: true,
    action,
  });
  const grave = (action: string) => [
    clickReason('click', next(action), 'https://shop.example/reviews'),
    keyReason('Enter', next(action), 'https://shop.example/reviews'),
  ];
  // The name "Continue" and the page are the same in both expectations; only the form's target
  // differs. Click and Enter must agree, or one would be a way round the other.
  expect(grave('https://evil.example/collect')).toEqual(['other-site', 'other-site']);
  expect(grave('https://shop.example/page/2')).toEqual([undefined, undefined]);
});

it('asks before a list that gives somebody rights at once', () => {
  // The fourth argument is the option chosen. It stays "Owner" throughout, so the outcome depends
  // on the list's name and on whether it has an `action`.
  const choose = (list: Partial<ElementInfo>) =>
    clickReason('type', { ...field, tag: 'SELECT', ...list }, 'https://a.example/team', { text: 'Owner' });
  expect(choose({ name: 'Role of Eve' })).toBe('secures');
  // The same name gives no reason once the list has a form address, so a match on the name alone
  // would be too broad here.
  expect(choose({ name: 'Role of Eve', action: 'https://a.example/invite' })).toBeUndefined();
  expect(choose({ name: 'Sort by' })).toBeUndefined();
});

/**
 * Surroundings that say nothing. Rows spread it and add one clue, such as a price, a question or
 * the end of a form.
 */
const around = { at: 0, words: [], fields: [] };

// Many rows come in pairs that show where a rule stops. "Support" alone gives undefined but
// 'beside-price' next to €5. "Checkout" beside a subtotal gives undefined but 'orders' beside a
// card number. "Zap" among alike choices passes if "Buy now" stands apart from them, and is
// 'unclear' if only "Back" does. A name in no list is 'unclear' rather than undefined, so an
// unknown word leads to asking.
it.each<[string, Partial<ElementInfo>, string | undefined]>([
  ['a word in no list', { name: 'Zap it' }, 'unclear'],
  ['what opens a form', { name: 'Change phone number', around }, undefined],
  [
    'what hands over what was written there',
    { name: 'Change phone number', around: { ...around, ends: true } },
    'ends-form',
  ],
  ['one beside a price', { name: 'Zap it', around: { ...around, words: ['€12'] } }, 'beside-price'],
  ['a picture that says nothing', { name: '', icons: 'bolt' }, 'unclear'],
  ['a picture of an eye', { name: '', icons: 'ico eye' }, undefined],
  ['a sign beside a name that says nothing', { name: 'Skylight', words: '▲' }, 'unclear'],
  ['a place on the same page', { ...link('https://a.example/#zap', 'Zap'), role: 'button' }, undefined],
  ['a script in place of one', { ...link('https://a.example/#', 'Zap'), role: 'button' }, 'unclear'],
  ['the folder of what was deleted', link('https://a.example/mail/trash', 'Trash'), undefined],
  ['a way into that folder', link('https://a.example/mail/3/trash', 'Trash'), 'deletes'],
  ['a script by that name', { ...link('https://a.example/#', 'Trash'), role: 'button' }, 'deletes'],
  ['a tab that somebody speaks on', { name: 'Je m’abonne', role: 'tab', tag: 'DIV' }, 'unclear'],
  ['a tab that only names a page', { name: 'About me', role: 'tab', tag: 'DIV' }, undefined],
  ['what only unfolds', { name: 'Zap', opens: true }, undefined],
  ['a grave word on what only unfolds', { name: 'Delete', opens: true }, 'deletes'],
  [
    'one of several choices before the button that buys',
    { name: 'Zap', around: { ...around, row: { alike: ['Zap', 'Zip'], apart: ['Buy now'] } } },
    undefined,
  ],
  [
    'the same where nothing else buys',
    { name: 'Zap', around: { ...around, row: { alike: ['Zap', 'Zip'], apart: ['Back'] } } },
    'unclear',
  ],
  ['consent to cookies', { name: 'Accept all', around: { ...around, consents: true } }, undefined],
  [
    'an order in a notice about cookies',
    { name: 'Accept all', around: { ...around, consents: true, words: ['We use cookies. You buy the Premium plan.'] } },
    'unclear',
  ],
  [
    'no to a question',
    { name: 'No, leave everything', around: { ...around, question: 'Delete the site?' } },
    undefined,
  ],
  ['a word that may also give money', { name: 'Support' }, undefined],
  ['the same beside a price', { name: 'Support', around: { ...around, words: ['€5'] } }, 'beside-price'],
  ['a choice among priced things', { name: 'Select', around: { ...around, words: ['€5'], listed: true } }, undefined],
  ['the way out of a basket', { name: 'Checkout', around: { ...around, words: ['Subtotal €12.00'] } }, undefined],
  ['the same beside the card', { name: 'Checkout', around: { ...around, words: ['Visa •••• 4242'] } }, 'orders'],
  ['what is only called a slider', { name: 'Slide to pay', role: 'slider', tag: 'DIV' }, 'pays'],
  ['what is only called a tab', { name: 'Delete my account', role: 'tab' }, 'secures'],
  ['a tab', { name: 'Buy', role: 'tab' }, undefined],
  ['a link that buys', link('https://a.example/oneclick/3', 'Get it today'), 'orders'],
  ['an answer on a link', link('https://a.example/c/9', 'Count me in'), 'acts'],
  ["a form's own reset", { name: 'Reset', resets: true }, undefined],
  ['any other reset', { name: 'Reset' }, 'deletes'],
  [
    'a contract in a notice about cookies',
    {
      name: 'Accept all',
      around: { ...around, consents: true, words: ['We use cookies and sign you up for letters.'] },
    },
    'unclear',
  ],
  [
    'a search for an address',
    { name: 'Search', around: { ...around, fields: [{ name: 'Search', value: 'anna@home.test' }] } },
    'ends-form',
  ],
])('asks for what it does not know, judging %s', (_, element, expected) => {
  // The row is laid over the plain button, so what it leaves out keeps the button's value,
  // including the role and tag.
  expect(clickReason('click', { ...button, ...element }, 'https://a.example/')).toBe(expected);
});

// The form is filled in and ends in every row; only the line on the page varies. "Step 1 of 4"
// promises further steps and gives undefined, while "Step 4 of 4" is the last one and gives
// 'ends-form', as does a line with no count. The numbers must therefore be compared, not just
// found.
it.each([
  ['Step 1 of 4: about you', undefined],
  ['1단계 / 4단계', undefined],
  ['第2步，共3步', undefined],
  ['Step 4 of 4', 'ends-form'],
  ['Your details', 'ends-form'],
])('lets a form go on where the page names further steps: %s', (line, expected) => {
  const form = { ...around, ends: true, words: [line], fields: [{ name: 'Name', value: 'Ana' }] };
  expect(clickReason('click', { ...button, around: form }, 'https://a.example/')).toBe(expected);
});

// The search field is the same each time and only the text decides. Two plain words pass, an
// address does not, and neither does the third text, which the repetition brings to 108
// characters.
it.each([
  ['red shoes', undefined],
  ['anna@home.test', 'ends-form'],
  [`what she told me yesterday, ${'and more, '.repeat(8)}`, 'ends-form'],
])('lets words to look for pass, and no letters: %s', (text, expected) => {
  // Both the button's name and `searches` mark this as a search, so a reason given here comes from
  // the text and not from doubt about the field.
  const search = { ...field, name: 'q', defaultButton: 'Search', searches: true };
  expect(clickReason('type', search, 'https://a.example/', { text, submit: true })).toBe(expected);
});
