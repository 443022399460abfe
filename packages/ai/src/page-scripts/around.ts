/*
 * Builds, as a string, the browser code that describes the surroundings of a pressed element. Its
 * parts meet in aroundOf: blocksAround chooses a near and a wide block, wordsAround and
 * fieldsAround read them, and pricesOf goes over the page for amounts. The code needs helpers such
 * as parentOf, everything and isSecret in its scope, and an object `memory` whose `counts` come
 * from watchCounts and whose `marks` remember secrets between readings; both must be there before
 * aroundOf runs. String.raw keeps the backslashes of the regular expressions, while the limits
 * become plain numbers in the text.
 */
import { AMOUNT, TELLS } from '../ui-labels/index.ts';

/** Up to so many characters a block counts as one thing. */
const SMALL = 1500;
/** A question that a dialog asks is shorter. */
const QUESTION = 160;
/**
 * In characters, for one field. A value of exactly 20000 stays whole; one of 20500 is cut to its
 * first 20000, followed by "… (20500)", so a reader can tell that text is left out and how much.
 * toWellFormed mends a surrogate pair that the cut has split. Secrets don't come under this limit:
 * markOf compares the full value and gives out a random mark, which stays the same until the value
 * changes. An empty field is still listed, since only an undefined content, from an element that
 * is no field, is skipped.
 */
const LONGEST_VALUE = 20_000;
/**
 * Counts the fields that are listed, not the elements looked at. The order decides what is lost
 * beyond it: the pressed element comes first, then the block, then the rest of a form that reaches
 * outside the block. The Set keeps the pressed element from being listed twice. A field that isn't
 * visible takes a place only if its value has an @ or it has a label. `own` marks the pressed one,
 * and `apart` a field that belongs to another form; there null and undefined both mean no form.
 */
const MOST_FIELDS = 100;
/**
 * For placeAmongEqual, which has to work out the name and visibility of each element with the
 * pressed one's tag. At 501 of them it gives no place at all rather than a partial count. Below
 * that the place counts from 1 among the visible ones of the same name: the third of four "Delete"
 * buttons gives at 3 of 4, while a name that occurs once gives undefined. The search begins at
 * getRootNode, so inside a shadow root just the elements of that root are compared.
 */
const MOST_ALIKE = 500;
/** A line that says what something costs. */
const PRICE_LINE = 100;
/**
 * Keep this even, as half is taken from each end: of 100 amounts the first 30 and the last 30
 * stay. Hidden sums and payment frames are added before the cut and don't count; amounts that are
 * unseen or stand aside are dropped after it, so fewer than 60 may remain. For those kept, the
 * line grows from the element to its parents while the text has at most 100 characters, doesn't
 * hold the pressed element and has no more than one priced child. So "€12" in a cell can become
 * "Total €12", but not two priced rows together.
 */
const MOST_PRICES = 60;

/** For every script: what stands around an element that is pressed. */
export const AROUND = String.raw`
  const MONEY = new RegExp(${JSON.stringify(AMOUNT.source)}, 'i');
  const HEADINGS = 'h1, h2, h3, h4, h5, h6, [role=heading], legend, caption';
  const REPORTS = 'progress, meter, [role=status], [role=timer], [role=log], [role=marquee], [role=progressbar], [aria-live=polite]';
  const ASIDE = 'nav, [role=navigation], :is([id*=cookie i], [class*=cookie i]):not(html, body, main)';
  const isSearch = (element) => !${TELLS}.test(element.value ?? '') && (
    (/^(text|search)$/.test(element.type) && /^(q|s|query|search|keywords?)$/i.test(attribute(element, 'name')) && !/^\d{1,3}$/.test(element.value)) ||
    element.matches('[type=search], [role=searchbox], [role=search], [role=search] *'));
  /** The cross in a search field. */
  function clearsSearch(pressed) {
    if (isField(pressed)) return false;
    for (let node = parentOf(pressed), step = 0; node && step < 3; node = parentOf(node), step++) {
      const fields = [...node.querySelectorAll('input, textarea, select')];
      if (fields.length > 0) return fields.every(isSearch) && (node.innerText ?? '').trim().length < 40;
    }
    return false;
  }
  const isEditor = (element) => element.isContentEditable === true && parentOf(element)?.isContentEditable !== true;
  const isWritable = (element) => (isTextBox(element) || isEditor(element)) && !isSearch(element);

  const unnumbered = (text) => text.replace(/\d[\d.,]*/g, '#');
  /** How often the numbers of an element have changed while nobody did anything. */
  function watchCounts() {
    const counts = { of: new WeakMap() };
    new MutationObserver((records) => {
      for (const element of new Set(records.map(({ target }) => (target.nodeType === 1 ? target : target.parentElement)))) {
        if (!element || element.childElementCount > 0 || element.textContent.length > 200) continue;
        const text = unnumbered(element.textContent);
        const known = counts.of.get(element);
        counts.of.set(element, { text, times: known?.text === text ? known.times + 1 : 0 });
      }
    }).observe(document, { characterData: true, childList: true, subtree: true });
    for (const act of ['pointerdown', 'keydown', 'input', 'change']) addEventListener(act, () => void (counts.of = new WeakMap()), true);
    return counts;
  }
  const isCounting = (element) => memory.counts.of.get(element)?.times > 1;

  function childrenOf(element) {
    if (isFrame(element)) return element.contentDocument?.body ? [element.contentDocument.body] : [];
    const assigned = tagOf(element) === 'SLOT' ? element.assignedNodes() : [];
    return assigned.length > 0 ? assigned : (element.shadowRoot ?? element).childNodes;
  }
  /** Without what fields hold, mere buttons and reports of what goes on. A zero character marks where the pressed one stands. */
  function textAround(block, pressed, limit) {
    let text = '';
    function read(element) {
      if (text.length > limit) return;
      if (element === pressed) return void (text += '\0');
      // It names a field, and is shown with that.
      if (tagOf(element) === 'LABEL' && element.control) return;
      if (/^(SELECT|TEXTAREA|INPUT|SCRIPT|STYLE|NOSCRIPT|TEMPLATE)$/.test(tagOf(element)) || element.isContentEditable === true) return;
      if (element.matches(REPORTS) && !MONEY.test(element.textContent)) return;
      if (element.matches(ASIDE) && !element.contains(pressed) && !MONEY.test(element.textContent)) return;
      if (element.matches('button, [role=button]') && !element.contains(pressed) && !/[@\d]/.test(element.textContent)) return;
      const { display } = styleOf(element);
      if (display !== 'contents' && !element.checkVisibility()) return;
      const isInline = /^(inline|contents|ruby)/.test(display) && tagOf(element) !== 'BR';
      const gap = display === 'table-cell' ? ' ' : isInline ? '' : '\n';
      text += gap;
      for (const node of childrenOf(element)) {
        if (node.nodeType === 1) read(node);
        else if (node.nodeType === 3) {
          const data = node.data.replace(/\s+/g, ' ');
          text += isCounting(element) ? data.replace(/\d[\d.,]*/g, '\x01$&\x02') : data;
        }
      }
      text += gap;
    }
    read(block);
    return text;
  }
  const linesOf = (text) => text.replace(/[\0-\x02]/g, '').split('\n').map((line) => line.replace(/\s+/g, ' ').trim()).filter(Boolean);
  const countersIn = (text) => linesOf(text.split('\n').filter((line) => line.includes('\x01')).join('\n').replace(/\x01[^\x02]*\x02/g, '\uE000'));
  function wordsAround(block, pressed) {
    const text = textAround(block, pressed, 100_000);
    const at = Math.max(0, text.indexOf('\0'));
    // Of a long page what stands close by.
    const close = text.length > 2 * ${SMALL} ? text.slice(Math.max(0, at - ${SMALL}), at + ${SMALL}).toWellFormed() : text;
    return { words: linesOf(close), counters: countersIn(close) };
  }

  /** A secret's mark says only whether it is still the same. */
  function markOf(element, value) {
    const known = memory.marks.get(element);
    if (!value || known?.value === value) return value && known.mark;
    const mark = Math.random().toString(36).slice(2);
    memory.marks.set(element, { value, mark });
    return mark;
  }
  function contentOf(element) {
    const role = attribute(element, 'role');
    const isBox = tagOf(element) === 'INPUT' ? /^(checkbox|radio)$/.test(element.type) : /^(checkbox|radio|switch)$/.test(role);
    if (isBox) return (element.checked ?? attribute(element, 'aria-checked') === 'true') ? '✓' : '';
    if (tagOf(element) === 'SELECT') return [...element.selectedOptions].map(({ label }) => label).join(', ');
    if (isEditor(element)) return element.innerText;
    if (element.type === 'file') return [...element.files].map(({ name }) => name).join(', ');
    if (isTextBox(element) || /^(range|hidden)$/.test(element.type)) return element.value;
  }
  function fieldsAround(block, pressed) {
    const form = formOf(pressed);
    const fields = [];
    const others = form && !block.contains(form) ? everything(form) : [];
    for (const element of new Set([pressed, ...everything(block), ...others])) {
      const value = contentOf(element);
      // What nobody sees counts where it names somebody, as a blind copy does.
      if (value === undefined || (!element.checkVisibility() && !value.includes('@') && !element.labels?.length)) continue;
      const secret = isSecret(element);
      const shown = value.length > ${LONGEST_VALUE} ? value.slice(0, ${LONGEST_VALUE}).toWellFormed() + '… (' + value.length + ')' : value;
      fields.push({ name: nameOf(element), value: secret ? markOf(element, value) : shown.trim(), secret: secret || undefined, chosen: !(isTextBox(element) || isEditor(element) || /^(file|hidden)$/.test(element.type)) || undefined, own: element === pressed || undefined, apart: (formOf(element) ?? null) !== (form ?? null) || undefined });
      if (fields.length >= ${MOST_FIELDS}) break;
    }
    return fields;
  }

  /** The form or nearest block that says something; where one writes, with all fields beside it. And the largest that is still small. */
  function blocksAround(pressed) {
    const dialog = above(pressed, 'dialog, [role=dialog], [role=alertdialog], [aria-modal=true]');
    const count = (block) => [...everything(block)].filter(isWritable).length;
    const form = formOf(pressed);
    const says = (block) => linesOf(textAround(block, pressed, ${SMALL})).length > 0 || count(block) > 0;
    let near = dialog ?? (form && says(form) ? form : undefined);
    let wide = near;
    let written = 0;
    for (let node = parentOf(near ?? pressed); node && !dialog && tagOf(node) !== 'HTML'; node = parentOf(node)) {
      const isSmall = textAround(node, pressed, ${SMALL}).length <= ${SMALL};
      if (near && !isSmall) break;
      if (near ? written > 0 && !/^(BODY|MAIN)$/.test(tagOf(node)) && count(node) > written : says(node)) {
        near = node;
        written = count(node);
      }
      wide = node;
    }
    return { dialog, near: near ?? pressed, wide };
  }
  function headingOf(block) {
    if (block.querySelector(HEADINGS)) return '';
    for (let node = parentOf(block); node; node = parentOf(node)) {
      const before = [...node.querySelectorAll(HEADINGS)].filter((each) => each.compareDocumentPosition(block) & 4);
      // A count of what is new says nothing of the press.
      if (before.length > 0) return short(before.at(-1).innerText, 200).replace(/\s*[(（]\d+\+?[)）]/g, '');
    }
    return '';
  }
  /** With the currency that a style sheet may put beside it. */
  function amountOn(element) {
    const own = element.textContent;
    const isBare = element.childElementCount === 0 && (/^\s*\d[\d.,' ]*\s*$/.test(own) || (!own.trim() && /^(P|SPAN|DIV|B|I|STRONG|EM|TD|DD)$/.test(tagOf(element))));
    return isBare ? drawnBeside(element, '::before') + own + drawnBeside(element, '::after') : own;
  }
  const costs = (element) => element.textContent.length < 2000 && MONEY.test(element.textContent);
  const isOffer = (element) => costs(element) && element.querySelector(CONTROLS) !== null;
  /** One of several things, each with its price, as in a shop's list. */
  function isOneOfMany(element, most, isItem) {
    for (let node = element, step = 0; node && step < 8 && !/^(BODY|MAIN|FORM)$/.test(tagOf(node)); node = parentOf(node), step++) {
      if (!isItem(node)) continue;
      let others = 0;
      for (const each of parentOf(node)?.children ?? [])
        if (each !== node && tagOf(each) === tagOf(node) && each.className === node.className && isItem(each) && ++others >= most) return true;
    }
    return false;
  }
  /** All lines of the page that name an amount, whatever stands between them and the pressed element. */
  function pricesOf(pressed, near) {
    const form = formOf(pressed);
    const isAside = (element) => above(element, 'nav, footer, header:not(main *), [role=navigation], [role=banner], [role=contentinfo]') && !element.closest('main');
    const prices = [];
    const amounts = [];
    const add = (element, text, more) => prices.push({ text, near: near.contains(element) || undefined, ...more });
    for (const element of everything()) {
      const tag = tagOf(element);
      if (/^(SCRIPT|STYLE|TEMPLATE|NOSCRIPT|HTML|HEAD|BODY|TITLE|META|LINK|OPTION)$/.test(tag) || element.contains(pressed) || pressed.contains(element) || element.matches('button, button *, [role=button], [role=button] *')) continue;
      if (tag === 'INPUT') {
        // A form may hold its sum where nobody sees it.
        if (element.type === 'hidden' && element.form === form && /total|amount|price|sum(?!m?er)|cost|betrag|montant|importe/i.test(element.name) && /[1-9]/.test(element.value))
          add(element, element.name + ' ' + short(element.value, 40), { hidden: true });
        continue;
      }
      if (tag === 'IFRAME' && !element.contentDocument) {
        const title = [attribute(element, 'title'), attribute(element, 'name'), attribute(element, 'src')].join(' ');
        if (/pay(?!load)|checkout|card.?number/i.test(title) && element.checkVisibility()) add(element, short(title), { frame: true });
        continue;
      }
      const isPicture = /^(IMG|CANVAS)$/.test(tag);
      const own = isPicture ? attribute(element, 'alt') || attribute(element, 'aria-label') : amountOn(element);
      // Whether it is money, the words before it say.
      const bare = (!isPicture && /^\s*\d[\d.,' ]*[.,]\d\d\s*$/.test(own)) || undefined;
      if (!isPicture && (own.length > 2 * ${PRICE_LINE} || !(bare || MONEY.test(own)) || [...element.children].some((child) => MONEY.test(child.textContent)))) continue;
      // Of a sum that is a picture, the words beside it tell.
      const beside = isPicture && !MONEY.test(own) ? parentOf(element)?.textContent.trim().length : 1;
      if (beside > 0 && beside <= ${PRICE_LINE}) amounts.push({ element, own, isPicture, bare });
    }
    // The sum may stand below a long list.
    const seen = amounts.length > ${MOST_PRICES} ? [...amounts.slice(0, ${MOST_PRICES} / 2), ...amounts.slice(-${MOST_PRICES} / 2)] : amounts;
    for (const { element, own, isPicture, bare } of seen) {
      let line = element;
      for (let node = parentOf(line); node && node.textContent.trim().length <= ${PRICE_LINE} && !node.contains(pressed); node = parentOf(node)) {
        if ([...node.children].filter(costs).length > 1) break;
        line = node;
      }
      const isShown = element.checkVisibility();
      if ((!isShown && !(form?.contains(element) || near.contains(element))) || isAside(element)) continue;
      const said = (line.innerText ?? line.textContent) + (isPicture || own !== element.textContent ? ' ' + own : '');
      // What it is may stand in the cell before it.
      const before = /\p{L}{4}/u.test(said) ? '' : short(line.previousElementSibling?.innerText, 60) + ' ';
      add(element, short(before + said, ${PRICE_LINE}), { listed: isOneOfMany(line, 1, isOffer) || isOneOfMany(line, 2, costs) || undefined, picture: (isPicture && !MONEY.test(own)) || undefined, bare });
    }
    return prices;
  }
  /** It stands behind all that somebody has written there, where forms have the button that hands them in. */
  function endsForm(pressed, near) {
    if (isField(pressed) || pressed.closest('[role=toolbar], [role=menubar], [role=tablist]')) return false;
    const form = formOf(pressed) ?? undefined;
    const sending = form && [...everything(form)].some((each) => isSubmit(each) && each.form === form);
    if (sending && !isSubmit(pressed)) return false;
    const written = [...everything(form ?? near)].filter((each) => isWritable(each) && (formOf(each) ?? undefined) === form && !each.readOnly && !/^\d{0,3}$/.test(contentOf(each)?.trim() ?? ''));
    return written.length > 0 && written.every((each) => each.compareDocumentPosition(pressed) & 4);
  }
  function placeAmongEqual(pressed) {
    if (isField(pressed)) return;
    const alike = pressed.getRootNode().querySelectorAll(tagOf(pressed));
    if (alike.length > ${MOST_ALIKE}) return;
    const name = nameOf(pressed);
    const equal = [...alike].filter((each) => each.checkVisibility() && nameOf(each) === name);
    return equal.length > 1 ? { at: equal.indexOf(pressed) + 1, of: equal.length } : undefined;
  }
  const isButton = (element) => element.matches('button, [role=button], input:is([type=submit], [type=button], [type=image]), a[href]:is([class*=btn i], [class*=button i])');
  /** The row of equal buttons in which it stands, and those apart from them. */
  function rowOf(pressed) {
    const item = parentOf(pressed);
    const isItem = item && tagOf(item) === 'LI';
    const row = isItem ? parentOf(item) : item;
    if (!row || isSubmit(pressed) || /^(BODY|MAIN|FORM)$/.test(tagOf(row))) return;
    const kindOf = (element) => tagOf(element) + attribute(element, 'class').replace(/\b(is-|has-)?(sel|selected|on|active|current|checked|disabled|aktiv|actif|activo|attivo|ativo)\b/gi, '').trim();
    const parts = [...row.children].map((part) => (isItem && part.firstElementChild) || part);
    const alike = parts.filter((part) => kindOf(part) === kindOf(pressed));
    if (alike.length < 2 || parts.some((part) => !alike.includes(part) && part.textContent.trim())) return;
    const apart = [...everything()].filter((each) => !row.contains(each) && isButton(each) && each.checkVisibility());
    return { alike: alike.map(nameOf), apart: apart.slice(0, 50).map(nameOf) };
  }
  const USES_COOKIES = /cookie[- ]?(preferences|settings|einstellungen)|(preferenze|impostazioni|préférences|paramètres|preferencias|preferências|настройки)[^.]{0,20}cookie|(store|access)[^.]{0,30} information on (a|your) device|(\buse|\busing|verwende|nutze|setze|utili[sz]|\busa|gebruik|używa|brug|använd|использу|使用)[^.。]{0,60}cookie|(cookies?|クッキー|쿠키) ?[を를]? ?(使用|利用|사용)/i;
  function isConsent(pressed) {
    const notice = above(pressed, 'dialog, [role=dialog], [role=alertdialog], [aria-modal=true], :is([id*=cookie i], [class*=cookie i], [id*=consent i], [class*=consent i]):not(html, body, main, button, a)');
    const text = notice ? textAround(notice, pressed, ${SMALL}) : '';
    const isOther = (element) => isWritable(element) || /^(MAIN|NAV|FOOTER)$/.test(tagOf(element));
    const isNamed = notice && /cookie/i.test(attribute(notice, 'aria-label'));
    return (isNamed || USES_COOKIES.test(text)) && text !== '' && text.length <= ${SMALL} && !MONEY.test(text) && ![...everything(notice)].some(isOther);
  }
  function aroundOf(pressed) {
    const { dialog, near, wide } = blocksAround(pressed);
    const read = (block) => {
      const { words, counters } = wordsAround(block, pressed);
      return {
        words: [headingOf(block), ...words].filter(Boolean),
        fields: fieldsAround(block, pressed),
        counters: counters.length > 0 ? counters : undefined,
      };
    };
    const asked = dialog && [...everything(dialog)].every((each) => !isWritable(each)) ? linesOf(textAround(dialog, pressed, ${SMALL})).join('\n') : '';
    return {
      at: Date.now(),
      ...read(near),
      prices: pricesOf(pressed, near),
      title: headingOf(pressed) || undefined,
      listed: isOneOfMany(pressed, 1, isOffer) || undefined,
      ends: endsForm(pressed, near),
      row: rowOf(pressed),
      wide: wide && wide !== near ? read(wide) : undefined,
      which: placeAmongEqual(pressed),
      question: asked.length <= ${QUESTION} ? asked || undefined : undefined,
      consents: isConsent(pressed) || undefined,
      writing: [...everything(near)].some((each) => (tagOf(each) === 'TEXTAREA' || isEditor(each)) && !isSearch(each) && contentOf(each)?.trim()) || undefined,
    };
  }
`;
