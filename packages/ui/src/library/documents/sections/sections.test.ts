/*
 * Checks that HTML from saved pages, markdown and ready-made parts comes out as sections with
 * cleaned elements, internal link marks and a table of contents. The helpers turn a string into a
 * whole document or its first section, and the tests compare the resulting DOM, mostly as exact
 * lists, so an extra attribute or link fails too. Holding back web pictures is tested by itself,
 * on a body that has gone through no cleaning. No state is shared: each test parses its own input.
 */
import { describe, expect, it } from 'vitest';
import { atOnce } from '../../../kit/platform/index.ts';
import { mdToHtml } from '../../../text/markdown/index.ts';
import { docFromHtml, docFromSavedPage } from './from-html.ts';
import { docFromParts } from './from-parts.ts';
import type { TocItem } from './source-doc.ts';
import { holdWebPictures } from './web-pictures.ts';

/**
 * Runs the stepwise conversion through to the document it returns. The name has several dots so
 * that a fallback title shows that only the last extension goes.
 */
const page = (html: string) => atOnce(docFromSavedPage(html, 'A.saved.page.html'));
const elementOf = (html: string) => page(html).sections[0]!.el;
const note = (markdown: string) => docFromHtml(mdToHtml(markdown), 'note.md');
/**
 * Nests each entry as its title followed by its children, so `['A', ['B']]` is A with B below it.
 */
const tree = (items: TocItem[]): unknown[] => items.map(({ title, children }) => [title, ...tree(children)]);

// One case for each way to an address: a full one, one without a scheme, a style whose `\72`
// spells the `r` of `url`, a drawing's `href`, and `url()` in another attribute.
it.each([
  '<img src="https://a.example/p.png">',
  '<img src="//a.example/p.png">',
  '<p style="background: u\\72l(https://a.example/p)">Text</p>',
  '<svg><image href="https://a.example/p.png"/></svg>',
  '<svg><rect fill="url(https://a.example/#p)"/></svg>',
])('holds back what would load from the network: %s', (html) => {
  // Neither of these two loads from the web, as the picture carries its own data and `data-ext` is
  // a mere note, so both have to survive.
  const { body } = new DOMParser().parseFromString(
    `${html}<img src="data:image/png;base64,AA"><a data-ext="https://b.example">b</a>`,
    'text/html',
  );
  expect(holdWebPictures(body)).toBe(true);
  expect(body.innerHTML).not.toContain('a.example');
  // The first call took the attributes out, so a second finds nothing and says so.
  expect(holdWebPictures(body)).toBe(false);
  expect(body.innerHTML).toContain('<img src="data:image/png;base64,AA"><a data-ext="https://b.example">');
});

describe('a saved page', () => {
  // The parser trims a title, so one of blanks is empty and the file's name steps in.
  it.each([
    ['<title> Ice </title>', 'Ice'],
    ['<title>  </title>', 'A.saved.page'],
  ])('is titled from %s', (html, title) => {
    expect(page(html).sections[0]?.title).toBe(title);
  });

  it('is cleaned to its last part when it is long, and stands in no frame without need', () => {
    // Three elements a paragraph make 1800, far above the 400 cleaned together: a batch closes
    // after 133 paragraphs (399 elements), as the next would make 402.
    const part = '<p onclick="go()">Salt <b style="color: red">water</b> <a href="/home">sinks</a></p>\n'.repeat(600);
    const clean = '<p>Salt <b>water</b> <a>sinks</a></p>\n'.repeat(600);
    // `main` stays because its content ends in an inline `<i>`, which would run into whatever
    // follows. The first `div` has nothing left once its class is gone, and paragraphs at both
    // ends, so it dissolves; the second is kept for its `lang`.
    const long = `<main onclick="go()"><div class="x">${part}</div><div lang="el">${part}</div> and <i>ice</i></main>`;
    expect(elementOf(long).innerHTML).toBe(`<main>${clean}<div lang="el">${clean}</div> and <i>ice</i></main>`);
  });

  it('keeps its links inside, and shows where others lead', () => {
    const el = elementOf(`<p id="top"><a href="#end%20here">1</a><a href="HTTPS://example.org/a">2</a>
      <a href="/home">3</a><a href="javascript:alert(1)">4</a></p><a name="end here">5</a>
      <svg viewBox="0 0 200 100"><a xlink:href="javascript:alert(1)"><text>6</text></a></svg>`);
    const links = [...el.querySelectorAll('a')].map(({ dataset, textContent }) => [textContent, { ...dataset }]);
    // The target is decoded and prefixed like the ids, so `#end%20here` becomes `0#s0-end here`.
    // Link 6 is absent because its drawing no longer stands in the text as elements.
    expect(links).toEqual([
      ['1', { goto: '0#s0-end here' }],
      ['2', { ext: 'HTTPS://example.org/a' }],
      ['3', {}],
      ['4', {}],
      ['5', {}],
    ]);
    expect(el.querySelector('[href], [name]')).toBeNull();
    // The second id comes from the anchor's `name`, copied before cleaning so that old-style
    // targets still work.
    expect([...el.querySelectorAll('[id]')].map(({ id }) => id)).toEqual(['s0-top', 's0-end here']);
  });

  it('says so when it holds no text', () => {
    expect(elementOf('<script>1</script>').textContent).toBe('（读不到文字）');
  });

  it('is harmless, whatever it holds', () => {
    const el = elementOf(`<body onload="alert(1)"><script>alert(1)</script><style>* { color: red }</style>
      <link rel="stylesheet" href="https://example.org/a.css"><meta http-equiv="refresh" content="0;url=/"><base href="/">
      <form action="https://example.org"><p style="position: fixed" class="modal-backdrop" onclick="alert(1)">Text</p>
      <input value="x"><button>Buy</button><select><option>One</option></select></form>
      <iframe src="https://example.org"></iframe><object data="a.swf">Old</object><video poster="https://t.example/p"></video>
      <img src="x" onerror="alert(1)"><img src="https://example.org/a.png" srcset="https://t.example/b.png 2x" width="9">
      <svg><script>alert(1)</script><foreignObject><iframe src="https://example.org"></iframe></foreignObject></svg>
      <a data-ext="javascript:alert(1)" data-goto="0#x">Link</a><math><mtext><img src=x onerror=alert(1)></mtext></math>`);
    expect(el.textContent.replace(/\s+/g, ' ').trim()).toBe('Text Link');
    // Looks only below the section, whose own class and index are meant to be there.
    const left = [...el.querySelectorAll('*')].flatMap(({ attributes }) => [...attributes]);
    expect(left.map(({ name, value }) => `${name}=${value}`)).toEqual([
      'src=https://example.org/a.png',
      'data-goto=0#x',
    ]);
  });

  // The hidden span survives because it holds the `math`, while its `aria-hidden` picture goes as
  // the second copy.
  it('shows each formula once, pictures that waited for a script, and nothing that was hidden', () => {
    const math = '<math alttext="x^2"><mi>x</mi></math>';
    const el = elementOf(`<span class="mwe-math-element"><span style="display: none">${math}</span>
      <img aria-hidden="true" src="https://example.org/formula.png"></span>
      <img data-src="https://example.org/late.png"><div style="display:none">Accept all</div><p hidden>Menu</p>`);
    expect(el.textContent.trim()).toBe('x');
    expect([...el.querySelectorAll('img')].map(({ src }) => src)).toEqual(['https://example.org/late.png']);
  });
});

// Skipped levels leave no gaps: an h3 right after an h1 is its child, and a following h2 stands
// beside that h3.
it.each([
  ['<h1>A</h1><h3>B</h3><h2>C</h2><h4>D</h4>', [['A', ['B'], ['C', ['D']]]]],
  ['<h2>A\n  b</h2><h2 id="x"> </h2><h1>C</h1>', [['A b'], ['（无标题）'], ['C']]],
  ['<h1>Chapter 1<br>The <ruby>字<rt>zì</rt></ruby></h1>', [['Chapter 1 The 字']]],
  ['<p>No headings</p>', []],
])('makes contents of %s', (html, expected) => {
  const { toc, sections } = page(html);
  expect(tree(toc)).toEqual(expected);
  for (const { target } of toc) expect(sections[0]?.el.querySelector(`[id="${target}"]`)).not.toBeNull();
});

it('turns rendered markdown into a document with live links, ticks and pictures', () => {
  const { sections, toc } = note(`# Tide & *salt*

[down](#use-it-1) [out](https://example.org) [mail](mailto:a@example.org) [[Other|note]] [file](../My%20notes/Tide%202.md)

- [x] done
- [ ] open

![chart](../assets/chart.png) ![sea](https://example.org/sea.png)

## Use it
## Use it

\`\`\`js
let a = 1;
\`\`\``);
  const { el, title } = sections[0]!;
  expect(title).toBe('note');
  expect(tree(toc)).toEqual([['Tide & salt', ['Use it'], ['Use it']]]);
  // Repeated headings are numbered from the second on, so `#use-it-1` means the second "Use it".
  // Its id is read from the contents, not spelled out here. The mail link keeps no address at all.
  expect([...el.querySelectorAll('a')].map(({ dataset }) => ({ ...dataset }))).toEqual([
    { goto: `0#${toc[0]?.children[1]?.target}` },
    { ext: 'https://example.org' },
    {},
    { wiki: 'Other' },
    { wiki: '../My notes/Tide 2.md' },
  ]);
  expect([...el.querySelectorAll('li')].map(({ textContent }) => textContent.trim())).toEqual(['☑ done', '☐ open']);
  // A path beside the note can't be loaded directly, so it waits in `data-rel` without a `src`.
  const [chart, sea] = el.querySelectorAll('img');
  expect([chart?.dataset.rel, chart?.hasAttribute('src'), sea?.src]).toEqual([
    '../assets/chart.png',
    false,
    'https://example.org/sea.png',
  ]);
  expect(el.querySelector<HTMLElement>('pre')?.dataset.lang).toBe('js');
  expect(el.querySelector('[href], button, input')).toBeNull();
});

it('makes a section of each part, with ids of its own and the look it asks for', () => {
  // All parts share the id `intro`; the section's index keeps them apart, as in `s2-intro`.
  const part = (title: string) => ({ title, html: '<p id="intro" style="color: red" onclick="x()">Text</p>' });
  const plain = docFromParts([part('One'), part('Two'), part('Three')]);
  expect(plain.sections[2]?.el.outerHTML).toMatch(
    /^<section class="doc-section[^"]*" data-section="2"><p id="s2-intro">Text<\/p><\/section>$/,
  );
  expect(plain.toc).toMatchObject([{ title: 'One', section: 0 }, { section: 1 }, { section: 2 }]);
  expect(docFromParts([part('One')], [], true).sections[0]?.el.querySelector('p')?.style.color).toBe('red');
  // Without parts there is still one section, since a document has at least one.
  expect(docFromParts([]).sections.map(({ title }) => title)).toEqual(['（空）']);
});
