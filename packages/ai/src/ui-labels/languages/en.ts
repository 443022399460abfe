import { either } from '../words.ts';
import type { Language } from './words.ts';

const THINGS = either(`
  history, logs?, notes?, dates?, status, settings, options, details?, guide, guidelines, lists?, results?, reports?, window, windows, tabs?, session
  down, size, summary, pages?, dark mode, light mode, preview, view, filters?, notifications?, subtitles, captions, episode, to talk, year`);
const ACTS = either(`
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
const CHANGES = either(`
  replace, overwrite, approve, merge, share, invite, revoke, sign, wipe, forward (?:to|this|all|now|e?-?mail|messages?)
  (?:clear|empty) (?:my |your |the )?(?:cart|basket|bag|history|data|storage), leave (?:the |this )?(?:group|channel|server|team)
  block (?:this )?(?:user|contact|sender|number|caller|account|person|member)`);
/** Alone they act in the person's name; among other words they mean anything. */
const ALONE = either(
  'call, dial, like, follow, unfollow, follow back, upvote, downvote, repost, retweet, add friend, unfriend, empty, accept, decline',
);

export const ENGLISH: Language = {
  names: `freeze (?:(?:first|top) )?(?:rows?|columns?|panes?), 
    recently deleted, (?<!empty |move to )deleted items, send to back, send backward, send behind text
    (?:reset|clear|remove|delete) (?:all )?(?:the )?(?:filters?|coupon|voucher|(?:promo )?code|discount), (?:remove|delete) (?:.+ )?from (?:(?:my|your|the) )?(?:cart|basket|bag|wish ?list), (?:find|search) (?:and|&) replace, ^replace with, ^sign (?:in|up|on)(?![a-z])
    ^share (?:prices?|capital), ^merge (?:cells|(?:and|&) cent(?:er|re)|layers|down|visible), ^payments$, purchase history, payment methods?
    (?:payment|purchase|order|transfer|donation|billing|subscription|invoice|checkout|refund) (?:dates?|times?|status|types?|ids?|numbers?|amounts?|history|details?|summary|limits?|terms|plans?|references?|options?)
    ^(?:send|submit|post|publish|delete) (?:dates?|times?|status), ^post (?:titles?|types?|categor(?:y|ies)|views?)`,
  pays: `
    pay, pays(?=\\W*\\d), charge (?:my|your|the) \\S+, pay now, pay with .+, payment, paypal, buy, buy now, purchase, checkout, check out, donate, transfer money, send money
    wire transfer, withdraw, top up, upgrade plan, add (?:a )?(?:credit )?card, bid now, subscribe now
    (?:place|submit|confirm|raise|increase) (?:a |my |your |the )?(?:max(?:imum)? )?bid, start (?:my |your )?(?:membership|subscription)`,
  orders: `
    order now, book now, reserve now, make (?:a )?payment
    (?:place|submit|complete|confirm|finali[sz]e|finish|send) (?:(?:and|&) \\S+ )?(?:(?:your|my|the|this|our|an) )?(?:order|purchase|payment|booking|reservation)`,
  deals:
    /^(?:book|reserve|order(?! (?:by|history|details?|status|number))|rent|hire|renew|upgrade|invest|sell|trade|swap|stake|bet|refund|play (?:now|for)|spin|place (?:(?:a|my|your) )?(?:bet|trade)|accept (?:(?:the|this) )?(?:offer|quote)|request (?:a )?ride|get (?:(?:my|your|it|this) )?(?:tickets?|now|today)|try (?:.+ )?(?:for )?free|(?:start|begin|get|claim) .*(?:trial|membership|subscription|plan)|free trial)(?![\p{L}\p{N}])(?: \S+){0,3}$/iu,
  sends: `
    submit, send, (?<!(?:next|previous|older|newer|latest|blog|read|view|full|this|the|a) )post, publish, tweet, confirm, transfer, subscribe
    ^(?:hand|turn) (?:\\S+ )?in$, ^(?:finish|end) (?:the |my )?(?:attempt|test|quiz|exam), (?:add|leave|write) (?:a |my )?(?:comment|reply|review)$`,
  deletes: `
    delete, remove, clear all, deactivate, unsubscribe, withdraw, reset, erase, uninstall, factory reset, discard, don['’]?t save, close account
    cancel (?:(?:my|your|the|this|our) )?(?:\\S+ )?(?:order|subscription|plan|booking|appointment|reservation|membership|meeting|event|registration|trip|flight|contract|account|transfer|payment|delivery|ticket)
    format (?:\\S+ )?(?:disk|drive|volume|card|partition|device|stick), sign ?out, log ?out, sign off, log off, move to (?:trash|bin|deleted items)
    empty (?:trash|bin|deleted items), ^(?:trash|bin)(?: (?:it|this|all))?$, ^throw (?:it |this )?away`,
  acts: new RegExp(
    [
      `^(?:(?:yes|save|build|confirm|review)(?:,| and| &) )?(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$| (?:${THINGS})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| and) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    (?:change|reset|set|forgot)(?: your| my| the)? password, two[- ]?(?:step|factor), 2[- ]?step verification, multi[- ]?factor
    security settings, security key, access key, passkey, recovery code, backup code, app password, access token
    authori[sz]e, grant access, allow access, (?:delete|close)(?: your| my| the)? account`,
  yes: 'ok, okay, yes',
  saves: `save, save (?:changes|settings)`,
  clears: `clear, clear all, reset, reset all`,
  sums: `total, subtotal, grand total, (?:amount|balance|total|payment) due, due (?:now|today), to pay, you pay, you['’]ll pay, order value, to be charged`,
  costs: `total, sum(?!mer), amount, price, pay, due, fee, cost, quantity, qty, balance`,
  goesOn: 'next stage, keep going, continue, next, next step, proceed, go on, go ahead',
  leads: '(?:proceed|continue|go|next) to (?:the )?(?:checkout|payment|shipping|delivery|cart|basket)',
  basket: `
    (?:(?:my|your|shopping) )*(?:cart|basket|bag), add to (?:(?:my|your|shopping) )?(?:cart|basket|bag|trolley), (?:edit|update|view|open|go to|back to|show) (?:(?:my|your|the) )?(?:cart|basket|bag|trolley)
    save for later, add to (?:(?:my|your) )?(?:wish ?list|favou?rites|list|comparison)`,
  coupon: `
    (?:apply|add|enter|use|redeem|have) (?:(?:a|an|my|your) )?(?:gift |promo(?:tion(?:al)?)? |discount |coupon )?(?:coupon|code|voucher|discount|gift card)
    apply$, redeem$, promo(?:tion)? code, gift card`,
  finds: `(?:under|below|up to|over|between)(?=[^\\p{L}]*\\d), 
    search, find, filter, filters, sort, order by, group by, refine, clear (?:search|filters?), show \\d+, cheapest, newest, oldest, lowest, highest, popular
    best (?:match|selling), price (?:low|high|range), \\S+ only, in stock, check (?:availability|prices?|dates?), relevance, recommended`,
  shows: `scroll, (?:to|back to|go to) (?:the )?top, explore, discover, browse, list view, grid view, adjust, about, take a look, watch video, swap dates?, add to calendar, rotate, crop, next \\S+, properties, preferences, redo, spell ?check, pause, rewind, duplicate, save as, export, import, jump to, sort, timer, random, forward$, snooze, labels?, flag, star, pin, mute$, move to(?! (?:trash|bin)), formatting, tools, file, insert, view, settings, options, notifications, account, profile, log, copy link, 
    show, hide, view, see, details?, info, more, fewer, less, learn, read, open(?! (?:an? )?(?:\\S+ )?(?:account|position|trade)), expand, collapse, preview, compare, print, download, zoom, enlarge, play(?! (?:now|for)), listen, watch(?! now)
    quick (?:look|view), reviews?, ratings?, specifications?, specs, description, sizes?, colou?rs?, photos?, pictures?, images?, gallery, map, help, faq, contact
    terms, privacy, support, summary, order summary, what['’]s, why, how, where, select, choose, pick, change, edit, modify, rename, adjust, customi[sz]e
    update (?:quantity|address|total|dates?), increase, decrease, quantity, minus, plus, copy, load (?:more|previous|all|images?|older|newer), refresh, reload, recalculate, estimate, calculate
    next (?:page|photo|image|slide|month|week|day|result|picture), prev(?:ious)?, older, newer, first, last, page, menu, format, insert, font, bold, italic, underline, heading, align
    attach, emoji, gif, stickers?, add (?:(?:a|an|another|more|new) )*(?:notes?|address|photos?|images?|pictures?|persons?|people|passengers?|travell?ers?|items?|files?|rows?|lines?|fields?|attachments?|products?|recipients?|links?|dates?|options?|extras?|baggage|message|gift .+)
    use (?:(?:a|an) )?(?:different|another|new|other), save (?:a |as )?(?:draft|for later|template), draft, ask a question, notify me, mark as (?:read|unread|favou?rite), reply, archive, wish ?list, favou?rite
    small, medium, large, word count, full ?screen, language, translate, invoices?, receipts?, track`,
  closes: `return$, return to, close (?:popover|tooltip|panel|tab|sidebar|filters?|image|video|gallery|map|help|details|message|notification), 
    cancel$, close$, close (?:menu|dialog|window|search|panel|preview|chat|banner|popup), back, go back, return to, no$, no thanks.*, not now, (?:maybe )?later$, skip, dismiss, keep
    undo, minimi[sz]e, got it, stay, unselect, deselect, continue shopping, shop more, start over, home`,
};
