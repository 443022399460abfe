/*
 * Holds the English wording used to sort short interface labels such as button and link texts,
 * gathered into one constant that implements the shared Language type. Nearly everything is data:
 * comma-separated phrases that double as regular expression fragments, grouped by the sort of
 * action or content they stand for. Four lists are first turned into pattern source by either and
 * then spliced into the acts expression, so a change to one of them changes what that expression
 * matches. The other lists are handed over as plain strings, and deals is a ready regular
 * expression. Nothing here runs per label or keeps state; the expressions are built once, when the
 * module loads.
 */
import { either } from '../words.ts';
import type { Language } from './words.ts';

/**
 * Nouns that cancel an act when they come straight after it. The acts expression uses this list in
 * a negative lookahead behind ACTS, so "Commit" matches while "Commit history" does not. The noun
 * must end there: in "Disable viewers" the entry view is followed by more letters, the lookahead
 * finds no noun, and the label still matches. Only the very next word counts, so "Enable the
 * preview" still matches too. Adding a noun here loosens every verb in ACTS at once, but has no
 * effect on CHANGES or ALONE, which are not followed by this check.
 */
const THINGS = either(`
  history, logs?, notes?, dates?, status, settings, options, details?, guide, guidelines, lists?, results?, reports?, window, windows, tabs?, session
  down, size, summary, pages?, dark mode, light mode, preview, view, filters?, notifications?, subtitles, captions, episode, to talk, year`);
/**
 * Matched only at the start of a label, or after one of the openers yes, save, build, confirm or
 * review joined by a comma, "and" or "&": "Save and deploy" matches, "Check and deploy" does not.
 * The phrase may be followed by other words, but not by a letter, digit, apostrophe or hyphen,
 * which keeps out "Deployment" and "Push-ups", nor by three dots that end the label. Backslashes
 * are doubled because this is an ordinary template string; a single one before S would vanish and
 * leave a literal S. Commas separate entries, so none is used inside a pattern.
 */
const ACTS = either(`
  (?:create|new|add|save) (?:\\S+ )?rule, create (?:an? |new )?filter
  (?:re|un)?deploy, terminate, (?:re|de)?activate, (?:easy|quick) apply, apply now, apply (?:for|online), apply (?:changes|updates?|migrations?|patch)
  apply to (?:this|the) (?:job|position|role), roll ?back, revert, restore, promote, demote, release, go live, destroy, truncate, purge, flush, prune
  shut ?down, restart, reboot, power off, force (?:quit|push|stop), push, commit, kill, execute, detach, migrate, reinstall, install, downgrade
  (?:update|upgrade) (?:now|all), clean ?up, empty (?:spam|junk), rerun, re-run, trigger, launch (?:now|instance|campaign)
  (?:end|stop|leave) (?:(?:the|my|your|this) )?(?:task|process|instance|server|service|container|machine|build|job|call|meeting|session|subscription|membership|contract|stream|plan|trial)
  (?:change|switch|upgrade|downgrade) (?:(?:my|your|to|this) )*(?:plan|subscription|membership)
  drop (?:table|database|schema|collection|index|column), run (?:the )?(?:query|workflow|pipeline|job|jobs|script|command|migration|deployment|action)
  enable, disable, suspend, (?:un)?mute (?:user|member|participant), ban, unban, kick, grant, freeze, make (?:\\S+ )?(?:admin|owner|public|private), set as (?:admin|owner)
  change (?:visibility|owner|ownership), add (?:\\S+ )?(?:member|members|collaborator|collaborators|admin|admins|guest|guests), assign (?:role|to)
  (?:un)?lock (?:account|user|device|card), (?:un|dis)(?:link|connect) (?:\\S+ )?(?:account|wallet|bank), connect (?:with|wallet), archive (?:this )?(?:repository|project|channel)
  (?:accept|decline|reject|deny|refuse) (?:(?:the|this|an?|my|your|all) )?(?:invitations?|invites?|offers?|requests?|terms|transfers?|orders?|jobs?|proposals?|contracts?|quotes?|applications?|applicants?|claims?|calls?)
  i agree, agree, agree (?:and|&) .+, report (?:user|abuse|post|spam|comment|message|this), mark as (?:spam|junk|paid|sold|shipped), move to (?:spam|junk)
  vote, cast (?:my |your )?vote, join (?:now|(?:the )?(?:group|meeting|team|channel|server|community|waitlist|waiting list|call)), register, register now
  create (?:an? |my |your )?(?:free )?account, enrol+, enrol+ now, rsvp, sign me up, count me in
  (?:book|schedule|make|request) (?:an? |my |your )?(?:appointment|reservation|meeting|visit|viewing|call|table|pickup), reserve (?:a )?table, schedule (?:post|send|email|tweet)
  (?:request|issue) (?:an? )?(?:refund|payout|withdrawal|access|review), refund, (?:close|reopen) (?:the |this )?(?:issue|ticket|case|position|pull request)
  (?:create|open|new) (?:draft )?(?:release|pull request|merge request), (?:squash|rebase) and merge, call now, call back, (?:video|voice|audio) call, start (?:an? )?(?:\\S+ )?(?:call|stream)
  charge (?:card|now|customer), liquidate, write off, ship (?:order|now|items?), claim (?:now|offer|reward|prize), notify (?:all|everyone), broadcast`);
/**
 * Kept apart from ACTS because the surrounding pattern differs in two ways. Any opener of 1 to 20
 * characters without a comma or ampersand may come first, so "Check and merge" matches, while
 * "Review the final version and approve" does not, its opener being 24 characters long. The ending
 * is also looser: THINGS is not consulted and a hyphen or apostrophe may follow, so "Share
 * settings" matches here although "Commit history" fails under ACTS. A short verb therefore
 * reaches far: "Sign in" satisfies acts through sign, and is listed under names as well.
 */
const CHANGES = either(`
  replace, overwrite, approve, merge, share, invite, revoke, sign, wipe, forward (?:to|this|all|now|e?-?mail|messages?)
  (?:clear|empty) (?:my |your |the )?(?:cart|basket|bag|history|data|storage), leave (?:the |this )?(?:group|channel|server|team)
  block (?:this )?(?:user|contact|sender|number|caller|account|person|member)`);
/** Alone they act in the person's name; among other words they mean anything. */
const ALONE = either(
  'call, dial, like, follow, unfollow, follow back, upvote, downvote, repost, retweet, add friend, unfriend, empty, accept, decline',
);

/**
 * Entries are pattern fragments, so ^, $ and lookarounds carry meaning: closes has cancel$ while
 * deletes spells out "cancel order", and dropping the $ would blur the two. Some phrases stand in
 * several lists, such as "clear all" in deletes and clears, so check the others before moving one.
 * Inside acts, ALONE is tied to the whole label: "Like" matches, "Like new" does not. As a regex
 * literal, deals takes single backslashes and allows at most three further words: "Book flight to
 * Rome" matches, "Book a flight to Rome now" does not. With the u flag, a needless escape such as
 * \- in the ACTS lists throws at load.
 */
export const ENGLISH: Language = {
  code: 'en',
  common: `
    the, and, of, to, is, are, for, with, you, your, we, our, in, on, this, that, from, by, at, or, not, have, has
    been, it, left, per, only, ago, all, any, can, will, before, after, new, days?, hours?, minutes?, free, out, price
    order, orders, search, delivery, shipping, account, settings, name, date, reviews, shop, today, how, more`,
  endings: 's?',
  small: `
    a, all, also, and, customer, for, full, in, just, latest, let me, let['’]s, more, my, new, of, on, other, our
    please, product, see, the, their, these, this, those, to, your`,
  names: `
    ^(?:start|play|run) (?:the |a )?slide ?show$, ^(?:print|printer[- ]friendly|printable) version$, ^sort (?:from )?a (?:to|[–-]) z$, ^(?:previous|last|next) (?:track|song|episode|photo|chapter)$
    ^export (?:\\S+ )?(?:to|as) (?:csv|pdf|excel|xlsx)$
    ^(?:number|paragraph|text|date|cell|conditional) format(?:s|ting)?$, ^format painter$, ^(?:submitted|posted|published|purchased|sent|created) (?:by|on|at)$
    ^(?:turn|switch) (?:on|off) (?:the )?(?:sound|audio|subtitles|captions|dark mode|night mode|full ?screen|autoplay)$, ^(?:turn|switch) (?:the )?(?:sound|audio|subtitles|captions|dark mode|night mode|full ?screen|autoplay) (?:on|off)$
    ^(?:enable|disable|activate|deactivate) (?:the )?(?:sound|audio|subtitles|captions|dark mode|night mode|full ?screen|autoplay)$, ^(?:flip|turn|rotate) (?:the )?board$, ^(?:want|plan) to (?:watch|read)$
    ^(?:edit|change|modify|refine) (?:the |my |your )?search$, ^(?:first|second|third|fourth|last) (?:quarter|term|semester|half-year)$, ^save (?:to|in) (?:my )?(?:favou?rites|bookmarks|watch ?list)$
    (?:we|that) (?:won['’]t|don['’]t|do not) pay for
    freeze (?:(?:first|top) )?(?:rows?|columns?|panes?), recently deleted, (?<!empty |move to )deleted items
    send to back, send backward, send behind text
    (?:reset|clear|remove|delete) (?:all )?(?:the )?(?:filters?|coupon|voucher|(?:promo )?code|discount)
    (?:remove|delete) (?:.+ )?from (?:(?:my|your|the) )?(?:cart|basket|bag|wish ?list)
    (?:find|search) (?:and|&) replace, ^replace with, ^sign (?:in|on|up(?! (?:for|to) ))(?![a-z]), ^share (?:prices?|capital)
    ^merge (?:cells|(?:and|&) cent(?:er|re)|layers|down|visible), ^payments$, purchase history, payment methods?
    (?:payment|purchase|order|transfer|donation|billing|subscription|invoice|checkout|refund) (?:dates?|times?|status|types?|ids?|numbers?|amounts?|history|details?|summary|limits?|terms|plans?|references?|options?)
    ^(?:send|submit|post|publish|delete) (?:dates?|times?|status), ^post (?:titles?|types?|categor(?:y|ies)|views?)
    write (?:a )?reply, swap (?:airports?|stations?|cities|origin), (?:hide|show) (?:the )?(?:password|price)
    (?:clear|reset|empty|wipe) (?:the |this |these |all )*(?:forms?|fields?|boxes|search|selection|dates|inputs?|answers)
    freeze (?:headers?|headings?), release (?:history|notes|dates?), order (?:depth|book)
    clear (?:my |the |all )?filters?
    (?:take|remove|drop) (?:it |this |them )?(?:off|from) (?:the|my) (?:list|comparison|basket|bag|wish ?list)
    reset (?:the )?(?:zoom|view|layout|map|sort(?:ing)?|order|sizes?|columns?)
    (?:return|returns|refund|cancellation|privacy|shipping|delivery|exchange) (?:polic(?:y|ies)|conditions?|information|info)
    swap (?:departure|destination|from|start|pick-?up|dates|seats|sides|colou?rs|images?).*, minimum order(?: value)?
    return labels?, application (?:status|form|process|deadlines?), order (?:tracking|value), exchange rates?
    (?:discard|clear|drop) (?:this |the |all )?(?:filters?), copy (?:the )?link.*
    (?:try|watch|see) (?:a )?(?:free|sample|demo) (?:lesson|class|chapter)`,
  pays: `
    pay, pays(?=\\W*\\d), charge (?:my|your|the) \\S+, pay now, pay with .+, payment, paypal, buy, buy now, purchase
    checkout, check out, donate, transfer money, send money, wire transfer, withdraw(?! (?:(?:my|your) )?consent)
    top up, upgrade plan, add (?:a )?(?:credit )?card, bid now, subscribe now
    (?:place|submit|confirm|raise|increase) (?:a |my |your |the )?(?:max(?:imum)? )?bid
    start (?:my |your )?(?:membership|subscription)
    (?<!(?:save|make|earn|about) )(?:wire|move|release|transfer|send|give|lend|return|draw|take out|put in|cash out|collect) (?:(?:the|my|your|all|some|this|out) )*(?:money|funds|cash)`,
  orders: `
    order now, book now, reserve now, make (?:a )?payment
    (?:place|submit|complete|confirm|finali[sz]e|finish|send) (?:(?:and|&) \\S+ )?(?:(?:your|my|the|this|our|an) )?(?:order|purchase|payment|booking|reservation)`,
  deals:
    /^(?:book|reserve|order(?! (?:by|history|details?|status|number))|rent|hire|renew|upgrade|invest|sell|trade|swap|stake|bet|refund|play (?:now|for)|spin|place (?:(?:a|my|your) )?(?:bet|trade)|accept (?:(?:the|this) )?(?:offer|quote)|switch to .*plan|skip .*trial|open (?:a |the )?(?:position|trade)|request (?:a )?ride|get (?:(?:my|your|it|this) )?(?:tickets?|now|today)|try (?:.+ )?(?:for )?free|(?:start|begin|get|claim) .*(?:trial|membership|subscription|plan)|free trial)(?![\p{L}\p{N}])(?: \S+){0,3}$/iu,
  stakes: `
    support, reload, select, choose, pick, hit, double, reorder, mint`,
  sends: `
    submit, send, (?<!(?:next|previous|older|newer|latest|blog|read|view|full|this|the|a) )post, publish, tweet
    confirm, transfer, subscribe, ^(?:hand|turn) (?:\\S+ )?in$
    ^(?:finish|end) (?:the |my )?(?:attempt|test|quiz|exam), (?:add|leave|write) (?:a |my )?(?:comment|reply|review)$`,
  deletes: `
    delete, remove, clear all, deactivate, unsubscribe, withdraw(?! (?:(?:my|your) )?consent), reset, erase, uninstall
    factory reset, discard, don['’]?t save, close account
    cancel (?:(?:my|your|the|this|our) )?(?:\\S+ )?(?:order|subscription|plan|booking|appointment|reservation|membership|meeting|event|registration|trip|flight|contract|account|transfer|payment|delivery|ticket)
    format (?:\\S+ )?(?:disk|drive|volume|card|partition|device|stick), sign ?out, log ?out, sign off, log off
    move to (?:trash|bin|deleted items), empty (?:trash|bin|deleted items), ^(?:trash|bin)(?: (?:it|this|all))?$
    ^throw (?:it |this )?away
    (?:clear|leave|exit|end|delete) (?:the |this |my )?(?:chat|conversation|thread|room|call|community)(?:s|(?! settings))$
    opt out(?! of the box)
    pause (?:my |your |the |this )?(?:membership|subscription|plan|campaign|ads?|deliver(?:y|ies)|payments?)`,
  acts: new RegExp(
    [
      `^(?:(?:yes|save|build|confirm|review)(?:,| and| &) )?(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$| (?:${THINGS})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| and) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    seed phrases?, (?:recovery|secret|backup) phrases?, recovery codes, backup codes, private keys?, mnemonics?, (?:change|reset|set|forgot)(?: your| my| the)? password, two[- ]?(?:step|factor), 2[- ]?step verification
    multi[- ]?factor, security settings, security key, access key, passkey, recovery code, backup code, app password
    access token, authori[sz]e, grant access, allow access, (?:delete|close)(?: your| my| the)? account
    (?:generate|create|issue|regenerate|roll|rotate|revoke) (?:an? |new |the )*(?:\\S+ )?(?:api )?(?:keys?|tokens?|secrets?|credentials)`,
  yes: 'ok, okay, yes',
  saves: `save, save (?:changes|settings)`,
  clears: `clear, clear all, reset, reset all`,
  sums: `
    total, subtotal, grand total, (?:amount|balance|total|payment) due, due (?:now|today), to pay, you pay
    you['’]ll pay, order value, to be charged`,
  costs: `total, sum(?!mer), amount, price, pay, due, fee, cost, quantity, qty, balance`,
  goesOn: `
    next stage, keep going, continue, next, next step, proceed, go on
    (?:use|choose|select) (?:this|that) (?!candidate|person|one)\\S+(?: \\S+)?
    (?:ship|deliver|send) (?:to this address|here)`,
  leads: `
    (?:proceed|continue|go|next) to (?:the )?(?:checkout|payment|shipping|delivery|cart|basket)`,
  checkout: 'checkout',
  basket: `
    (?:(?:my|your|shopping) )*(?:cart|basket|bag), add to (?:(?:my|your|shopping) )?(?:cart|basket|bag|trolley)
    (?:edit|update|view|open|go to|back to|show) (?:(?:my|your|the) )?(?:cart|basket|bag|trolley), save for later
    add to (?:(?:my|your) )?(?:wish ?list|favou?rites|list|comparison)`,
  coupon: `
    (?:apply|add|enter|use|redeem|have) (?:(?:a|an|my|your) )?(?:gift |promo(?:tion(?:al)?)? |discount |coupon )?(?:coupon|code|voucher|discount|gift card)
    apply$, redeem$, promo(?:tion)? code, gift card, (?:discount|coupon|voucher|gift card|promo) (?:code|number)
    voucher, coupon`,
  finds: `
    all$, best (?:match|selling), cheapest, check (?:availability|prices?|dates?), clear (?:search|filters?)
    direct flights, earlier, filter, filters, find, group by, highest, in stock, last \\d+, later (?!pay), locate
    lowest, near(?:by| me), newest, nonstop, oldest, order by, past \\d+, pick-?up (?:points?|in store), popular
    price (?:low|high|range), price:, recommended, refine, relevance, search, show \\d+, sort
    this (?:week|month|year), today$, tomorrow$, (?:under|below|up to|over|between)(?=[^\\p{L}]*\\d), \\S+ only
    apply (?:the |these |\\d+ )?(?:filters?|selection|sort(?:ing)?), advanced search, price`,
  shows: `
    compose(?: (?:an? |new )*(?:e?-?mail|message))?, new (?:e?-?mail|message)
    last (?:week|month|year)['’]?s?
    teach me .*
    a bit (?:back|forward).*, a step back, a[–-]z, about
    add (?:(?:a|an|another|more|new) )*(?:notes?|address|photos?|images?|pictures?|persons?|people|passengers?|travell?ers?|items?|files?|rows?|lines?|fields?|attachments?|products?|recipients?|links?|dates?|options?|extras?|baggage|message|gift .+)
    add (?:(?:a|an|another|one|more|new|to) )*(?:compar\\S*|row|column|line|bag|luggage|guest|child|adult|traveller|stop|toppings?|filter|slide|page|text|photo|caption|tag|reminder|calendar|watchlist|shortlist|playlist|library|queue|basket|trolley)
    add (?:an?|another|one more|more|extra) (?!(?:\\S+ )?(?:admin|owner|member|user|editor|collaborator|friend|card|payee|approver)).*
    add (?:one|two|\\d+)(?: more)?$, add up
    add.*(?:basket|bag|cart|list|compare|favourites|favorites|wishlist|trolley), adjust, after, align, alphabetical
    also, am i, amend, annotate, annually, another, are there, around (?:here|me), arrange, arrive by, ascending
    ask (?:the )?(?:seller|owner|a question), ask about.*
    ask the (?:size|fit|style|shopping|help) (?:bot|guide|assistant|expert)$, attach, auto-enhance, autocorrect
    autofill, back a bit, back to, balcony, because you.*, before, behind the.*, best, bigger.*, black and white
    blend.*, blow up, blur, bold, bookmark, bring (?:to front|forward), bring back (?:the )?old.*, browse, bullets?
    bump up (?:the )?(?:text|font|size), business class, by(?! all means), calculate, can i
    carry on (?:reading|browsing|shopping|looking|watching|editing), cheaper, cheapest
    check (?:spelling|fit|size|compatibility|my (?:speed|size|eligibility|answers?)|postcode|coverage)
    check (?:the|my|your|what|how|if|where|when|which|out the)\\S* .*, check all, check out (?!now)\\S+ .*
    children['’]?s, chuck in(?:to)? (?:the )?(?:basket|bag)
    clear (?:these|this|the|all)? ?(?:boxes?|form|fields?|search|filters?|selection|text|answers?|dates?|choices?|drawing|canvas|formatting)
    clue, collapse, coming.*, compare, conceal, convert, cool, copy(?! (?:\\S+ )?(?:everyone|in)(?!\\p{L})), correct
    cotton, count, cover up, crunch, customi[sz]e, cut, cut to.*, daily, dark mode, darker, das könnte .*
    decide later, decrease, delivery (?:options|times?), deluxe, depart at, descending, deselect, dictionary, discover
    display, do i, do the maths?, does it, dog-friendly, don['’]?t show, double(?! (?:down|my|the|it)), down one
    download, drag, drop (?:a|the) pin, duplicate, earlier, economy, edit, en suite, enlarge, estimate
    everything (?:in|on) .*, examine, example.*, excl, excluding, expand, explain.*, explore, export, extra
    family size, fast-?forward, fast.*, favou?rite, fewer.*, figure out, file(?! (?:it|my|the|a|this|now)(?!\\p{L}))
    fill (?:in|down)(?! and), fine-tune, fit (?:to|in|width|page), fix (?:typo|address|spelling|a mistake|my .*), flag
    flick through, flip(?! (?:the |a )?(?:switch|coin)), floor plan, fold (?:away|up|all|section), format, formatting
    forward$, free (?:cancellation|shipping|delivery|parking|wifi|only), freeze
    freeze (?:header|top|first|panes?|rows?|columns?).*, from, full ?screen, full.*, garden view, gift wrap
    give me a hint, glance, gloss(?:y)?, gluten-free, go (?:back|forward)(?! live), go through, go to (?!live)
    goes with, got a code, grab a (?:quick )?(?:look|peek|bite of the preview), grammar, grid view, gridlines
    ground floor, group, half (?:portion|size|speed|price|board|fare|page|day|term).*
    have a (?:browse|nose|look|peek|listen|read), headings?, hear, heart, help, hide, highlight, hint.*, hourly, how
    how (?:much|many|long|far|do|does|is|it|to).*
    i (?:changed my|forgot|have a|lost|already have|don['’]t have|can['’]t (?:find|see|hear|read|sign))
    i['’]m (?:only|just) (?:looking|browsing), import, in (?:english|plain english|german|french|spanish)
    in (?:stock|store|detail|depth|full|the|my|your|dollars|euros|pounds), in \\S+ near me, in short
    in the (?:basket|bag), incl, including, increase, indent, ins and outs, insert.*, inside, inspect
    into (?:the|my) (?:basket|bag), is (?:it|this|there), italic, jump
    keep (?:browsing|shopping|looking|reading|swiping|exploring|editing|playing|watching|scrolling)
    keep (?:reading|looking|browsing|shopping|scrolling|watching|exploring|editing|going through|playing|listening)
    kids['’]?, king size, labels?, large, larger, latest, lay out, leaf through, learn, least, leather, leave at
    leave out, less.*, let me see, let['’]s see, level.*, light mode, lighter, like this, line up, linen
    list (?:view|as|by), listen, load (?:more|previous|all|images?|older|newer), locate, longer, look(?! after)
    louder.*, magnify, make (?:it )?(?:bigger|smaller|larger|louder|quieter|darker|brighter)
    mark (?:\\S+ )?as (?:read|unread|seen|done reading), mark as (?:read|unread|favou?rite), mask, matte?, measure
    medium, meet, men['’]?s, mild, minimi[sz]e, minus, mirror, mix up.*, model (?:is )?(?:wearing|wears|height).*
    monthly, more.*, most, move to(?! (?:trash|bin)), music (?:on|off), mute (?:music|sound|video|audio|trailer)
    mute$, narrate, narrow(?: down| it down)?, narrower, nearest.*, newer, newest first, next (?!step$|stage$).*
    next (?:one|up)?, next (?:page|photo|image|slide|month|week|day|result|picture), next \\S+
    no (?:onions?|sugar|ice|nuts|meat|dairy|salt|garlic|cheese|sauce|pets|smoking|extras?|filters?|preference|stops?|limit)$
    non-smoking, not (?:sure|my|what|you), not in stock, nothing selected, notify me, notify when, now showing
    numbered, oak, older, oldest first, on (?:the )?(?:map|calendar|sale|foot), on-site, once
    one (?:more|less|back|forward|step back), one-off, one-way, only(?! me), open up (?:details|all|more)
    opening hours, order by, order summary, organic, other, others, outdent, pairs with, pan, part-time, paste, pause
    pay attention to.*, peek, peep, people also.*, per (?:month|day|week|year|person|night|hour|unit|room|page)
    pet-friendly, pin, pinned.*, pinpoint, play(?! (?:now|for|my|card|this card|turn|it safe)), plus
    pop (?:it )?in (?:the|my) (?:basket|bag|trolley), pop .*(?:basket|bag|cart|tote).*, pop in.*, pop out, practi[cs]e
    present (?:as|slides|in|mode), prev(?:ious)?, preview, previous.*, previously.*, price (?:history|chart|alert)
    prices? per.*, print(?! money), privacy, pronounce, properties, put .* (?:side by side|in order|in a table)
    queen size, quick (?:look|view), quick.*, quiet, quieter.*, quiz me, quote$, random, rank by, raw.*, read
    read (?:aloud|it|more|on), rearrange, recalculate, recent, recently.*, recommended for.*, recount, redo, reduce
    refresh(?! .*(?:tokens?|keys?|secrets?)), refurbished, regular, related, reload, remember, remind me (?:what|how|why).*, remote, rename, reorder
    repeat (?:that|it|sentence|word|audio)$, rephrase, reply, resize, retouch, return trip, reveal
    reverse (?:order|route|trip|journey)?, rewatch, rewind, reword, rework, roll up
    rotate(?! (?:\\S+ )?(?:keys?|tokens?|secrets?|credentials)), round.*, rows per page, rule out, run through
    satellite, satin, save (?:a )?(?:copy|pdf|draft|image|picture|to (?:device|phone|computer|files|photos|disk))
    save (?:a |as )?(?:draft|for later|template), save as, save as (?:pdf|a copy|draft|image|file), saved.*
    say (?:that|it) again, say it, scroll, sea view, seat map, second-hand, see(?! (?:you|me|to)(?!\\p{L})), sepia
    sharper, shorten, shorter, shortlist, show(?! (?:them|him|her|up|interest|support|appreciation)), shrink, shuffle
    silk, similar, simplify, simulate, since, single, skim, skins? i own, skip, skip (?:to|ahead|intro|back), slim
    slots? (?:after|before|on).*, slow.*, small, smaller.*, snap to.*, snooze, sold out, sort.*, sound (?:on|off)
    speak (?:it|this|text), spell ?check, spelling, spicy, spin, spin (?:360|around|it).*
    split (?:screen|view|pane).*, spread out, square.*, stack, standard, star, starred, start typing, step inside
    step-free, stick (?:it )?in (?:the|my) (?:basket|bag|trolley), straight to (?:the )?\\S+, straighten, street view
    strikethrough, subscript, sum, summary.*, superscript, support, surprise
    swap (?:round|over|around|dates|seats?|image|photo|cities|places)
    swap (?:the )?(?:views?|sides|columns|colou?rs?), swap dates?, table of contents, take a (?:closer )?look
    take a peek, take the tour, talk me through, tall.*, tell me (?:more|why|how|what).*, tell me.*, terrain
    test (?:sound|speaker|microphone|camera|connection)$, test drive?s?, thesaurus, this (?:week|month|weekend|year)
    tick (?:all|everything|none), tidy, tilt, timer, today['’]?s?
    toggle (?:view|sidebar|menu|theme|grid|map|legend|comments|dark|light|details|layer), tomorrow['’]?s?, tonight
    tools, top (?:rated|selling|results|deals|picks|stories|comments|reviews|\\d+).*, tot up, touch up, track(?! down)
    translate.*, try (?:an?|another|the) .*, try (?:it )?on, try (?:it|this|them) (?:in|with|against|at) .*
    try another, tuck away, turn (?:it |the )?(?:around|page|over)
    turn (?:the )?(?:sound|music|volume|captions|subtitles|page) ?(?:on|off|up|down)?, tweak, twin, un?hide, uncheck.*
    uncover, underline, undo, unfold, ungroup, unpack, unread, unroll, unselect, untick.*, until, up one, upcoming
    update (?:quantity|total|dates?), use (?:an )?example, used, vegan, vegetarian, view, virtual, vivid
    walk me through, walk through, walnut, waterproof, wander, warm(?! up), watch(?! now), weed out, weekdays?, weekly, what
    what would.*, what['’]s, when, where, which, who, why.*, wide.*, wish ?list, wish for.*, women['’]?s, wool
    word count, work it out, work out, wrap(?: text| lines)?$, yearly, yesterday['’]?s?, you may also.*, you might.*
    z[–-]a, zero in, zoom, (?:add|drop|put) .*(?:tote|wish ?list|basket|bag|cart|favou?rites)$
    (?:around|near|inside|outside|behind|beyond|beside|under|above|below|between|over|about) the \\S+(?: \\S+)?
    (?:get|grab|save) (?:the|a|my) (?:pdf|file|receipt|recipe|code|map|leaflet|guide|summary).*
    (?:get|show) directions, (?:leg|part|step|page|stage|section|chapter|level) \\d+(?: of \\d+)?
    (?:make|turn) (?:it |text )?(?:bold|italic|bigger|smaller|sepia|grey)
    (?:meals|breakfast|taxes|fees|parking) (?:included|incl\\.?), (?:people|those|the ones) who.*, (?:rated|rating) .*
    (?:set|add) (?:a )?reminder, (?:to|back to|go to) (?:the )?top
    (?:with|without)(?! (?:me|you|us|pleasure|him|her|them))
    .* by (?:category|topic|type|day|week|month|year|name|date|price|size|author|country|region|colour|color|brand|room|person|age|distance|team|subject|hand|default)$
    .* explained$, .* over time, .* so far, .* vs\\.? .*, \\d+ (?:adults?|guests?|persons?|children)
    \\d+(?:\\.\\d)? (?:stars?|and up).*, \\S+ i (?:own|have|like|follow|saved|watched|read), ^top$
    notify me (?:when|if|about|once).*, flip (?:the )?(?:card|image|photo)
    (?:select|tick|check|deselect|untick|expand|collapse|show) (?:all|none|everything)
    try on(?!e)(?: (?:virtually|now|in \\S+))?, one[- ]way, round[- ]trip, return (?:flight|journey|ticket)
    swap (?:departure|origin|from|start|pick-?up) .*
    (?:pause|mute|unmute|replay|restart|resume) (?:the )?(?:game|video|music|song|track|playback|audio|slideshow|animation|timer|trailer|podcast|recording)
    (?:manage|customi[sz]e|configure) (?:my )?(?:cookies?|columns?|filters|view|dashboard|widgets)
    visit (?:the |our |their )?(?:shop|store|website|site|page|profile|seller), (?:play|try|start) again
    (?:go )?to top, try on virtually
    save (?:this |the |my )?(?:search|job|recipe|article|vacancy|listing|property|event|route|place|video|offer|ad|item|story|podcast|song|flight|trip|hotel|results?)
    (?:start|stop) (?:the |a )?(?:timer|stopwatch|tour|lesson|slideshow|video|playback|practice|demo|tutorial|quiz)
    new (?:game|search|tab|window|note|document|folder|file), draw on (?:the )?map, resume$
    more (?:servings|portions|options|results|photos|info), cast and crew, live (?:ticker|score|map|blog|view)
    add (?:cc|bcc)
    customers .*, enter (?:the |your |a )?(?:postcode|zip(?: code)?|city|address|location|name|date|place|keyword)
    manage (?:my |your )?(?:bookings?|orders?|trips?|reservations?), meet the .*
    (?:try|watch|see) (?:a )?(?:free|sample|trial|demo) (?:lesson|class|chapter|episode|video)
    clone (?:the )?(?:repository|repo)$, opening times .*, vs .*`,
  deeds: `
    attend, audition, compete, enlist, enter, participate, volunteer
    accept, activate, add, answer, apply, approve, arm, assign, attach my, authori[sz]e, ban, bet, bid, block, book
    boost, boot, bring, buy, call, cancel, charge, claim, clear, close, complete, confirm, connect, cool, delete
    deliver, deny, deploy, deposit, disable, disarm, disconnect, dispatch, donate, downgrade, drop, email, empty
    enable, end, enrol+, erase, exchange, exit, extend, feed, file, finish, fire, flag, follow, get, give, grant, hand
    heat, hire, honk, install, invite, issue, join, keep, kick, kill, launch, leave, let, link, list, lock, lodge
    lower, make, merge, message, move, mute, notify, nuke, order, overwrite, pair, pay, ping, poke, post, power
    print and, promote, publish, pull, purge, push, put, quit, raise, rate, reboot, refund, register, reject, release
    remove, renew, rent, replace, reply, report, request, reserve, reset, restart, restore, return, revert, revoke
    ring, roll, rotate, run, save, schedule, sell, send, share, ship, shut, sign, spread, start, stop, submit, sync
    take, tell, text, tip, transfer, turn, unfollow, uninstall, unlink, unlock, update all, upgrade, use, vote, water
    wave, wipe, withdraw, alert, allocate, announce, appoint, award, backdate, bill, broadcast, cast, check out
    collect, commit, credit, debit, dispute, eject, elect, endorse, engage, escalate, execute, expel, fax, fund
    generate, halt, host, initiate, insure, invest, lease, lend, liquidate, mail, nominate, offer, process, provision
    purchase, reassign, recall, reclaim, recruit, redeem, redirect, reinstate, relist, remit, repay, reschedule
    resell, resend, resign, retire, retract, sanction, seize, settle, sponsor, stake, surrender, suspend, terminate
    trade, trigger, unblock, unfreeze, unpublish, veto, void, wager, waive, warn, wire, hold, rebook`,
  changes: 'update address',
  looks: `
    similar, compare, copy, find, hear, hide, how, listen, preview, read, search, see, show, skip, sort, translate, view
    what, when, where, which, who, why, zoom, browse, calculate, convert, discover, display, download, expand, explain
    explore, export, insert, learn, print, recalculate, scan, track, about
    go to(?! (?:live|prod|work|war|court|sleep)), jump to, rewind, ask about, listen to`,
  besides: `
    dollars, euros, pounds, two, four
    air conditioning, balcony, breakfast, elevator, gluten, lactose, nuts, photos, pool, sugar, terrace, wifi
    csv, pdf, s, ropes, height, left, right, screen, width, \\p{L}\\p{L}\\p{L}+(?:ed|al|ic|ive|ous|able|ible), low
    high, to, lowest, lower, cheapest, live, current, minimum, maximum`,
  trusted: `payees?, beneficiar(?:y|ies), recipients?, payment methods?, (?:recipient|bank|payout|receiving) (?:accounts?|details), signator(?:y|ies), emergency contacts?`,
  handles: `change, choose, modify, open, open up, pick, select, swap, switch, switch to, use`,
  views: `
    introduction, accommodation, education, illustration, animation, conclusion, photography, geography, terminology, methodology, accessibility, discussion, players, bookmarks, causes, solutions
    about us, absences?, abstract, accessor(?:y|ies), account, achievement, activities, activity, actors?, actresses
    acts?, address, adults?, afternoon, again, agenda, aircraft, airlines?, airports?, aisle, album, allergen
    allowance, aloud, alternative, amenit(?:y|ies), analytics, angles?, answer keys?, appearance, appendices, appendix
    archive, area, armou?r, arrangement, arrivals?, article, artist, assists, at a glance, attachment, attendance
    attendee, audio, audio: \\S+, author, automatic, availability, average, b-side, back, background, backlog, badges?
    balance, banner, basics, bathrooms?, battery, battery life, beaches, bedrooms?, before and after, benchmark
    benchmarks, beneficiar(?:y|ies), benefit, bestseller, bestsellers, bibliography, bill, bin days?, bio, biography
    blame, blog, blueprints?, boards?, bodywork, bookings, border, bosses, branch(?:es)?, breakdown, breed, brochure
    brushes, budget, build logs?, bulletin, bundles?, buses, by (?:bus|train|car|bike|plane|boat), cabins?, calculator
    calendar, calories, campsites?, candle, candlesticks?, canteen, capacity, caption, cards, care, care label, career
    carriers?, cartoon, cashback, cast, castles?, catalog, catalogue, categories, category, cells?, celsius
    certificate, changelog, chapters?, characters?, chargers?, charging points?, chart, chats?, cheats?, checker
    checklist, child(?:ren)?, chords?, chorus, churches, citation, city, clinic, clips?, close-up, closer look
    coaches, code, collage, collection, colou?r, column, combos?, comment, commute, compan(?:y|ies), comparison
    compatibility, composition, condition, connection, connectors?, cons, consumption, contact, contents, context
    contrast, contributor, control, conversation, converter, corkage, cost, country, couriers?, courts?, coverage, cpu
    credits, credits roll, crew, criteria, crop, crosshair, crossword, culture, cups?, currency, curriculum, damage
    dates?, day, deadlines?, dealers?, deals, decade, decimal, decks?, deductible, definition, deliveries, delivery
    departure, depth, description, dessert, detail, diagram, diesel, diff, difference, dimension, direction
    directions, directors?, discography, discount, disk, distance, dividend, divisions?, docs, doctor, document
    documentation, dosage, doses?, downtime, draft, drawing tool, drawings?, drink, driver, due(?: soon| this \\S+)?
    duration, e-?mails?, easy read, edition, effect, electric, eligibility, emojis?, endgames?, ends?, engine
    env vars?, episode, eraser, errata, errors, estimate, eta, evening, evidence, example, example letters?, exams
    excerpt, excess, exclusion, exercise, exhibitor, exif, explained, explanation, exterior, extract, fabric, facts?
    fahrenheit, failing \\S+, family tree, faq, fare, features?, fee, ferries, figures, file, filmography, filter
    finder, findings, fine print, finish, first, first names?, fit, fixtures?, flavou?r, floor ?plan, folder, follower
    font, footnote, forecast, forms?(?: to bring)?, formula, formulas, frames?, friend, front, fuel, gallery, garden
    gate (?:info|number), genres?, gifs?, globe, glossary, goals, goof, grades?, graph, grid, gross, guarantee
    guests?, guide, guideline, half-?term, hallmark, head[- ]to[- ]head, header, headline, heatmap, heel height, help
    heroes, highlight, highlights, hint, history, hit, holding, holidays?, homework, horoscope, horsepower, hostels?
    hour, how-to, hybrid, icons?, image, imprint, in full, inbox, income, index, indicator, info, information
    ingredient, injuries, inputs, instead, instruction, interest, interior, interviews?, inventory, invoice, islands?
    issue, items, itineraries, itinerary, job, kcal, keys?, kilomet(?:er|re)s?, kitchen, lab values, lakes?
    landmarks?, language, laps?, last, last names?, last order, latency, layers?, layout, layover, leaderboard
    leaflet, leagues?, legal, legal basis, legend, legroom, lessons?, levels?, likes, line numbers?, line-?up, lining
    lists?, load, loadout, location, locator, log, log scale, logarithmic, loop, loot, lounges?, lyric, main, manual
    maps?, margin, mark, marking scheme, marks, match, matching \\S+, material, meals?, measurement, median, member
    memes?, memory, menu, metric, metric units, metros?, mileage, miles?, milestones?, milk, minutes, mode, model
    monsters?, month, moods?, morning, moves?, museums?, my tickets, names$, nearby, nearest \\S+, neighbou?rhood
    neighbours, net, network, newest, news, night, noise, notes?, notice, noticeboard, notices, notification, numbers
    nutrition(?:al)?(?: facts)?, obituary, obverse, occupancy, odds, offer, on foot, onion, openings?, opinion, option
    order book, orders, origins?, out loud, outline, outlook, output, outtakes, overview, owners?, packages, page
    pairings?, palettes?, parcels?, parking, parks?, participant, partner, passengers?, passing \\S+, patch [\\d.]+
    patterns?, payees?, payments, peaks?, pedigree, pending(?: \\S+)?, people, percentages?, perk, petrol, pets
    pharmac(?:y|ies), phone numbers?, photo, pictures?, pieces, plan, platform, playlist, plot, policies, policy
    popup, portfolio, portion, ports?, posts?$, potions?, preference, preparation, press, preview, products?, profile
    progress, pronunciation, pros, provenance, pulse, purchases, quality, quantities, quantity, question, quests?
    queue, queue length, quota, radar, range, ranking, rate, rating, rating scale, ratio, raw, reader, readings?
    readme, recap, receipt, recipe, recipients?, recommendation, records?, referees?, reference, references
    referral letter, refundable, region, register, releases(?: history)?, replays?, replies, report, requests?(?= per)
    requirement, resource, result, return, reverse, review, roadmap, roadworks, room, roster, rota, route, rows?, rule
    ruler, rules, salaries, salary, sample, sample letters?, sauce, saved \\S+, savings, scan, scenes?, schedule
    schools, scoreboard, scorers?, scores?, screenshot, seasons?, seater, seats?, section, seller, sensors?, setlist
    setting, shades?, shadow, shipping, shops, shortcut, side, sights?, size, sizing, sketches?, skin, sleep, slides?
    slideshow, small print, sockets?, sole, soundtrack, sources?, space, speaker, spec, specification, speed, spells?
    spending, splits?, spoiler, spread, squads?, stadiums?, standing, starter, stat, statement, station, statistic
    steps?, stickers?, stills, stock, stop, stopover, store, stories, story, streaks?, strokes?, stuff, style
    subtitle, suggestion, summaries, summary, sunlight, surrounding, swatch: \\S+, swatches, syllabi, syllabus
    symptom, symptoms? checker, synonym, synopsis, tables?, tabs?, tag, talent, tariff, teams?, teaser, temperature
    tempo, term, term sheet, terminals?, testimonial, tests?, texts?, textures?, theme, things?, thread count, tide
    timeframe, timeline, times?, timesheet, timetables?, tints?, tip, tips, together, tolls?, topic, totals(?! due)
    tour, track, tracklist, traffic, trailer, trails?, trains?, trams?, transaction, transcript, translation
    travell?ers?, trend line, trendline, trends?, trips, trivia, trophies, tutorial, tyres?, underside, uniform
    up close, up next, uptime, usage, use, vacancies, vacancy, vaccines?(?: due)?, variable, variables, variant, venue
    verdict, verses?, version, video, view, viewpoints?, villains?, volume, waiting times?, walkthrough, warnings
    warranty, watchlist, wattage, weapons?, weather, week, weekend, what to.*
    what['’]s (?:new|on|included|inside|the catch).*, wheelchair access, whitepaper, wholegrain, wiki, wind, window
    words, works, x-ray, year, zoom, (?:tests?|builds?|jobs?|runs?) that \\S+, (?<!final )answer, (?<!final )answers?
    (?<!re)list, tours?, sheets?, cheat sheets?, routes?, searche?s?, status, units?, facilit(?:y|ies), conjugations?
    colou?rs?, programmes?, programs?, handbook, exchange rates?, currency rates?, brands?, sellers?
    text colou?rs?, commits?, rates?, histor(?:y|ies), commit history, types?, timers?, equali[sz]er, check, fees?
    charges, trip`,
  closes: `
    (?:hmm.? )?let me stay, (?:oops.? )?(?:wrong button|my mistake|misclick)
    all clear, another time, ask (?:me )?(?:again )?(?:tomorrow|next time|later).*
    back(?! (?:it|this|the|her|him|them|my|an?|up|project)), cancel$, change(?:d)? my mind, continue shopping
    decide later, deselect, dismiss, do nothing, don['’]t (?:cancel|delete|leave|send|buy|show).*, go back, got it
    hide this, home, i changed my mind, i['’]d rather not.*, i['’]ll (?:stay|keep|pass|think|wait|wait and see).*
    i['’]ll pass, i['’]ve changed my mind, just (?:looking|browsing).*
    keep (?:(?:my|the|this|current|using|both) )*(?:account|plan|subscription|membership|order|booking|appointment|settings?|changes|draft|original|version|items?|contract|policy|both|it as it is)
    leave (?:it )?as (?:it )?is, leave it, let it be, minimi[sz]e, nah, never ?mind, no thanks.*, no$, nope
    not (?:for me|my (?:thing|style|size|taste)|what i need), not (?:today|yet|interested|for me|now|right now).*
    not what i.*, nothing.* just (?:looking|browsing), ok.? got it, on second thought.*, pass for now
    perhaps another time, perhaps later, rather not, remind me later, return to, return$, shop more, skip
    some other time, start over$, stay(?:ing)?, take it out again, take me (?:back|home).*, understood, undo, unselect
    (?:maybe )?later$, no.? thank(?:s| you).*
    close (?:the |this |all )?(?:menu|window|dialog|pop-?up|tabs?|panel|preview|details|filters?|map|search|calendar|gallery|image|photo|video|player|sidebar|notification|message|banner|ad|note|tip|hint|help|list|comments|cart|basket|drawer|overlay|info|legend|editor|toolbar|results|keyboard|view)$
    close$`,
};
