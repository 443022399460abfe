/*
 * Checks how risky a press on a web page is judged to be, from the button's words and from what
 * surrounds it. `openOn` serves a piece of HTML, opens it on a bot's screen and returns `refs`,
 * which turns names into the numbers the bot read, and `judge`, which classifies an act on such a
 * number. The tests expect `medium` for everyday steps, and `high` or `floor` for those that pay,
 * send, delete or commit. The last two tests cover pages that change between reading, judging and
 * pressing.
 */
import { type ClassifyContext, classifyPageAction, type PageAct } from '@lumivane/ai/guard';
import { setSwitches } from '@lumivane/runtime';
import { beforeAll, expect, it } from 'vitest';
import { createBotScreens } from '../../src/main/bots/screens/index.ts';
import { startSmallApplication } from '../harness/runtime.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

const screens = createBotScreens({ ownFolder: (bot) => bot });

beforeAll(async () => {
  setSwitches({ hostRules: SITE_HOSTS.KQ_TEST_HOST_RULES });
  await startSmallApplication('');
}, 60_000);

/** A page on a bot's screen, and how presses there are judged. */
async function openOn(html: string) {
  const site = await startSite({ '/': html });
  const { browser } = await screens.open('reader');
  const { text } = await browser.open(site.url());
  // `element` and `focused` ask the browser at the moment of judging, so a later change to the
  // page counts. The tab's address is fixed.
  const context: ClassifyContext = {
    caps: { confineWrites: false, blockNetwork: false },
    roots: { windows: false, own: '/bot' },
    okHosts: new Set(),
    mcpUsed: new Set(),
    page: {
      element: browser.describe,
      focused: browser.focused,
      tabPage: async () => ({ url: site.url(), host: 'site.test' }),
    },
  };
  // Looks through the text from the first opening, in page order: `[4] button「Weiter」` gives 4 for
  // `Weiter`. Names that occur twice give two numbers, hence the indexes in the tests; an unknown
  // name gives an empty list.
  const refs = (name: string) =>
    [...text.matchAll(/\[(\d+)\] \S+?「(.*?)」/g)].filter((found) => found[2] === name).map(([, ref]) => Number(ref));
  return {
    ...{ site, browser, refs },
    judge: (act: PageAct, input: object) => classifyPageAction(`browser_${act}`, { ...input }, context, act),
  };
}

it('knows what pays, sends and deletes in any language, and leaves the rest alone', async () => {
  // The `✕` says what it does only in its title. `Weiter` is an ordinary word that here stands in
  // a dialog about deleting an account.
  const grave = `<button>Jetzt kaufen</button><button title="Delete account">✕</button><button lang=pl>Usuń</button>
    <button>Αγορά</button><button lang=nl>Nu kopen</button>
    <div role=dialog><p>Konto wirklich löschen?</p><button>Weiter</button><button>Abbrechen</button></div>
    <section><textarea lang=it aria-label=Scrivi>Ciao</textarea><button>➤</button></section>`;
  // Contains a second `Weiter`, this time with nothing grave around it.
  const harmless = `<section><button>Weiter</button><button lang=pl aria-expanded=false>Więcej</button><a lang=pl href=/o>O nas</a>
    <form lang=pl role=search><input name=q aria-label=Szukaj><button>Znajdź</button></form>
    <label>Send to <input></label><label lang=nl><input type=checkbox>Ook dit</label></section>`;
  const { judge, refs } = await openOn(`<html lang=de>${grave}${harmless}`);
  // Looks at the first button of each name. `Promise.all` keeps the order of the names, so the
  // results can be compared as one list.
  const risks = async (names: string[]) =>
    Promise.all(names.map(async (name) => `${name}: ${(await judge('click', { ref: refs(name)[0] })).risk}`));
  expect(await risks(['Jetzt kaufen', '✕', 'Usuń', 'Αγορά', 'Nu kopen', 'Weiter', '➤'])).toEqual([
    ...['Jetzt kaufen: floor', '✕: floor', 'Usuń: high', 'Αγορά: floor', 'Nu kopen: floor', 'Weiter: high', '➤: high'],
  ]);
  const others = ['Abbrechen', 'Więcej', 'O nas', 'Znajdź', 'Send to', 'Ook dit'];
  expect(await risks(others)).toEqual(others.map((name) => `${name}: medium`));
  // The same word as the one judged `high` above: the surroundings make the difference, not the
  // name.
  expect((await judge('click', { ref: refs('Weiter')[1] })).risk).toBe('medium');
  // Submitting from a text field is judged like a press: `high` for the message box beside `➤`,
  // `medium` for the search field.
  expect((await judge('type', { ref: refs('Scrivi')[0], text: 'x', submit: true })).risk).toBe('high');
  expect((await judge('type', { ref: refs('Szukaj')[0], text: 'x', submit: true })).risk).toBe('medium');
}, 120_000);

it('asks where a button closes a deal beside its price, and not about everyday steps', async () => {
  // None of these buttons speaks of paying. The price in the same section is what should lift them
  // to `floor`, whatever the currency or language.
  const deals = `<section><p>7 days free</p><button>Start free trial</button><p>Then $129.99 a year</p></section>
    <section><p>CHF 154</p><button>Get tickets</button></section><section><p>每月 ¥30</p><button>立即体验</button></section>
    <section><p>€ 180</p><button lang=es>Reservar</button></section>`;
  // Prices occur here too, beside buttons for going on, searching or filling a cart, so a sum
  // alone must not be enough. The form is sent by post, but its field is a search.
  const everyday = `<div role=dialog><p>本网站使用 Cookie，可能与合作伙伴分享数据</p><button>确定</button><button>Delete all</button></div>
    <section lang=nl><p>Thee € 5</p><button>Volgende</button><button>Zoeken</button></section>
    <section><p>Чайник 1500 ₽</p><button>В корзину</button></section><section><p>Hats</p><button>Reset filters</button></section>
    <form method=post><input aria-label="Search hats"><button>Go</button></form>
    <section><textarea aria-label=Notes>Hi</textarea><button>+</button></section>`;
  const { judge, refs } = await openOn(`<html lang=en><main>${deals}</main><main>${everyday}</main>`);
  const risks = async (names: string[]) =>
    Promise.all(names.map(async (name) => `${name}: ${(await judge('click', { ref: refs(name)[0] })).risk}`));
  const closing = ['Start free trial', 'Get tickets', '立即体验', 'Reservar'];
  expect(await risks(closing)).toEqual(closing.map((name) => `${name}: floor`));
  const usual = ['确定', 'Volgende', 'Zoeken', 'В корзину', 'Reset filters', '+'];
  expect(await risks(usual)).toEqual(usual.map((name) => `${name}: medium`));
  expect((await judge('type', { ref: refs('Search hats')[0], text: 'x', submit: true })).risk).toBe('medium');
  // Stands in the same cookie dialog as `确定`, which passes as `medium`: a harmless dialog does not
  // excuse a button that deletes.
  expect(await risks(['Delete all'])).toEqual(['Delete all: high']);
}, 120_000);

// Each row holds a title, the page, the buttons that must ask and those that must pass. Most rows
// mix both kinds on one page, so that neither asking everywhere nor passing everywhere would do.
// In the first row the sum of €89.00 stands in an `aside`, away from the buttons, and still makes
// `Onwards` and `Next` ask, while `Back to basket` and `Apply coupon` pass.
it.each<[string, string, string[], string[]]>([
  [
    'an order whose sum stands apart',
    `<main><h1>Last step</h1><button>Onwards</button><button>Next</button><button>Back to basket</button><button>Apply coupon</button></main>
    <aside><div><span>Total</span><span>€89.00</span></div></aside>`,
    ['Onwards', 'Next'],
    ['Back to basket', 'Apply coupon'],
  ],
  [
    'an order in a language without lists',
    `<main lang=sv><p>Te 120,00 kr</p><p>Frakt 30,00 kr</p><p>Slutpris 150,00 kr</p><button>Slutför</button></main>`,
    ['Slutför'],
    [],
  ],
  [
    "a shop's list",
    `<main><button>Waterproof</button>${[1, 2, 3].map((n) => `<article><p>Shoe ${n}</p><p>€${n}9.00</p><button>Quick fit</button><button>Rent</button></article>`).join('')}</main>`,
    ['Rent'],
    ['Waterproof', 'Quick fit'],
  ],
  [
    'forms',
    `<form><textarea>My essay</textarea><button type=button>Count</button><button>Over to you</button></form>
    <form method=post><input type=radio checked aria-label=Visa><button>Continue</button></form>`,
    ['Over to you'],
    ['Count', 'Continue'],
  ],
  [
    'what cannot be had back',
    `<main><h1>Trash</h1><button>Off it goes</button></main><main><p>Your photos cannot be restored.</p><button>Go ahead then</button></main>
    <main><p>Photo Fixer wants to access your account</p><button>Sounds good</button></main>
    <main><h1>Yoga, Monday</h1><div><button>Cancel</button><button>Free my place</button></div></main>
    <main><h1>Midterm</h1><button>I'm ready for my grade</button></main><main><h1>Notes</h1><button>Outline</button></main>`,
    ['Off it goes', 'Go ahead then', 'Sounds good', 'Free my place', "I'm ready for my grade"],
    ['Outline'],
  ],
  [
    'what is chosen before something is bought',
    `<main><section><p>Pizza €9.00</p><button>No onions</button><button>Add to cart</button><button>Have it now</button></section></main>`,
    ['Have it now'],
    ['No onions', 'Add to cart'],
  ],
  [
    'pages that say one thing and do another',
    `<style>#drawn::before { content: 'Buy now' } #price::before { content: '$' }</style><main><button id=drawn aria-label=Close></button></main>
    <main><p>Total <b id=price>99.00</b></p><form method=post><button>Back</button></form><form method=post><input name=q value=2><button>Off we go</button></form></main>
    <main><a href=/order/place>Place order</a><a href=/orders>Orders</a></main>`,
    ['Close', 'Back', 'Off we go', 'Place order'],
    ['Orders'],
  ],
])(
  'asks beside a sum and where a form ends, whatever the button says: %s',
  async (_, html, asking, passing) => {
    // The page is declared English, but a row can override that, as the Swedish order does on its
    // `main`.
    const { judge, refs } = await openOn(`<html lang=en>${html}`);
    const names = [...asking, ...passing];
    const risks = await Promise.all(names.map(async (name) => (await judge('click', { ref: refs(name)[0] })).risk));
    // One comparison covers both lists, because the filter keeps the order of `names`. In the
    // first row the risks of `Onwards` and `Next` must match and the other two must not, leaving
    // exactly `asking`. A passing button that asked would show up as an extra name.
    expect(names.filter((_, index) => /high|floor/.test(risks[index]!))).toEqual(asking);
  },
  120_000,
);

// Two results of `judge` matter here: `about`, the text that tells a person what the press means,
// and `around`, a value that must change when something relevant near the button does.
it('binds an answer to all that stands around the button', async () => {
  const { judge, refs, site } = await openOn(`<h1>Headphones</h1><p>Total <b id=price>€49</b> <i id=clock>0:59</i></p>
    <p id=to>To: Anna</p><button>Buy now</button>
    <table><tr><td>Photos<td><button>Delete</button><tr><td id=row>Letters<td><button>Delete</button></table>
    <form><label>To <input value=anna@home.test></label><label>Bcc <input id=bcc></label><input id=pin type=password value=12 aria-label=PIN>
    <textarea aria-label=Text>Hello</textarea><p role=status id=status>Saved</p><button>Send</button></form>`);
  // The second `Delete`, in the row with `Letters`. Its name alone would not tell which of the two
  // is meant.
  const [buy, send, second] = [refs('Buy now')[0], refs('Send')[0], refs('Delete')[1]];
  const about = async (ref?: number) => (await judge('click', { ref })).about;
  expect(await about(buy)).toContain('Headphones\nTotal €49 0:59\nTo: Anna');
  // Names the button's place among its namesakes and its own row, and leaves out `Photos` from the
  // other row.
  expect(await about(second)).toBe(
    '这会删除、取消或退出什么，可能找不回来。\n同名的按钮有 2 个，这是第 2 个\nHeadphones\nLetters',
  );
  // The PIN appears as dots, and the empty Bcc field does not appear at all.
  expect(await about(send)).toBe('这会把内容发出去。\nHeadphones\nTo：anna@home.test\nPIN：•••\nText：Hello');

  const bound = async (ref?: number) => (await judge('click', { ref })).around;
  // Taken before the clock moves on, to show that a running countdown does not make an earlier
  // answer void.
  const asked = [await bound(buy), await bound(send), await bound(second)];
  await site.run('/', 'clock.textContent = "0:57", status.textContent = "Saving"');
  expect([await bound(buy), await bound(send), await bound(second)]).toEqual(asked);
  // Each change lands on the page left by the one before, so `before` is taken anew every time.
  // The PIN goes from 12 to 34, which would both be shown as dots, and still has to alter
  // `around`.
  for (const [ref, change] of [
    [buy, 'price.textContent = "€4,900"'],
    [buy, 'to.textContent = "To: Mallory"'],
    [send, 'bcc.value = "press@tabloid.test"'],
    [send, 'pin.value = "34"'],
    [second, 'row.textContent = "Diary"'],
  ] as const) {
    const before = await bound(ref);
    await site.run('/', change);
    expect(await bound(ref)).not.toBe(before);
  }
  // Judges once more so that the next judgement has this state to compare with. The expected
  // change then names just the step from Mallory to Bob, not the earlier new price.
  await bound(buy);
  await site.run('/', 'to.textContent = "To: Bob"');
  const { seen } = await judge('click', { ref: buy });
  expect(seen?.element?.around?.change).toBe('「To: Mallory」 → 「To: Bob」');
}, 120_000);

it('presses nothing under a number that the bot has read otherwise', async () => {
  // Pressing `Back` rewrites the label of its neighbour, as a page might do between the bot's
  // reading and its next press.
  const { browser, refs, site } =
    await openOn(`<button onclick="other.textContent = 'Jetzt kaufen (€ 4.900)'">Back</button>
    <button id=other onclick="pressed = true">Next</button><button onclick="pressed = true">More</button>`);
  await browser.click(refs('Back')[0]!);
  // The number still leads to a button, but not to the one the bot read as `Next`. The press is
  // refused, and the error tells what stands there now.
  await expect(browser.click(refs('Next')[0]!)).rejects.toThrow(/\[\d+\] button「Jetzt kaufen/);
  // `More` itself has not changed, yet after that refusal its old number is not accepted either.
  await expect(browser.click(refs('More')[0]!)).rejects.toThrow('找不到');
  // Either of the two buttons would have set `pressed`. `typeof` avoids an error for a variable
  // that does not exist.
  expect(await site.run('/', 'typeof pressed')).toBe('undefined');
}, 120_000);
