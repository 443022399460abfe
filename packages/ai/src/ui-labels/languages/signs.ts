/*
 * Gathers label patterns that aren't tied to one language: signs, words shared between languages,
 * options such as sizes and colours, and names of icons. The first three are rows keyed by
 * meaning. Their strings stay lists of regular expression parts until a reader joins and compiles
 * them, while a ready RegExp brings its own anchors. Icon names are compiled here as the module
 * loads and must be bounded by non-letters, so "trash-2" deletes, but the "bin" in "cabinet"
 * doesn't count. One name may fit several pairs: "close-menu" both closes and shows. A sign
 * between ^ and $ counts only alone, so the × in "2 × 3" closes nothing.
 */
import { either } from '../words.ts';
import type { Language, Meaning } from './words.ts';

/** They say the same in every language. */
export const SIGNS: Language = {
  joined: true,
  pays: '💳',
  deletes: '🗑, 🚮',
  sends: '📤, 📨',
  basket: '🛒, 🛍',
  finds: '🔍, 🔎',
  shows: '^[☰≡⋮⋯…ⓘℹ?★☆♡♥❤👁✎✏🖨⬇⤓⟳↻↺⚙❮❯‹›«»▲▼▴▾▶◀⌄⌃↕⇅😀🙂☺📎📷🖼]$',
  closes: '^[×✕✖✗✘❌╳←↩⟵]$',
};

/**
 * Spliced into one pattern of CHOICES, where up to two words may stand before the colour and
 * nothing after it. In "Dark moss green" the first two words use up that allowance and "green"
 * ends the label; "Green tea" fails, because the colour isn't last. An entry must start the label
 * or follow a blank, so "Moosgrün" matches only by the separate endings beside this list.
 * Inflected forms have to be spelled out: "negr[oa]" takes "negra", but "schwarze" isn't matched.
 * The words before a colour may be any at all, so this relies on meaningsIn looking for strong
 * words before harmless ones.
 */
const COLOURS = either(`
  black, white, red, blue, green, brown, gr[ae]y, pink, yellow, beige, navy, purple, orange, ivory, cream, silver, gold, teal, olive, sand, mint, turquoise, burgundy, khaki, charcoal
  schwarz, wei(?:ß|ss), rot, blau, grün, braun, grau, rosa, gelb, lila, creme, silber, türkis, senf, anthrazit
  noire?, blanc(?:he)?, rouge, bleu, vert, marron, gris, rose, jaune, violet, crème, argenté, doré, sable, écru, bordeaux
  negr[oa], blanc[oa], roj[oa], azul, verde, amarill[oa], morado, nero, bianc[oa], rosso, blu, marrone, grigi[oa], giall[oa], viola, panna, avorio, crema, plateado, dorado
  pret[oa], branc[oa], vermelh[oa], amarel[oa], cinza, castanho, roxo, prata, dourado, bege
  ч[её]рн(?:ый|ая), бел(?:ый|ая), красн(?:ый|ая), син(?:ий|яя), зел[её]н(?:ый|ая), коричнев(?:ый|ая), сер(?:ый|ая), розов(?:ый|ая), ж[её]лт(?:ый|ая), бежев(?:ый|ая), голуб(?:ой|ая), графит, серебро
  [黑白红紅蓝藍绿綠灰粉黄黃紫棕青橙米金银銀褐]色?, 黒, 赤, 緑, 茶, ブラック, ホワイト, ブルー, レッド, グリーン, グレー, ベージュ, ネイビー, ピンク, アイボリー, ブラウン
  검정, 흰색, 빨강, 파랑, 초록, 회색, 블랙, 화이트, 아이보리, 베이지, 네이비, 그레이, 브라운, 핑크, 민트, 카키, 블루, 레드, 그린, 크림`);

/**
 * Names that mean a payment when they are the whole label, since the entry in EVERYWHERE puts them
 * between ^ and $: "Klarna" alone pays, while "About Klarna" gets nothing from it. Names whose
 * last word ends in "pay", such as "Google Pay", are already covered by the pattern before it. The
 * list goes through either by itself before it is inserted, because commas also separate the
 * entries of the outer list and would otherwise cut the group apart. A name added here makes
 * isPayLabel, isLoudLabel and isCommitLabel true for that label, and so keeps isHarmlessLabel and
 * isDismissLabel false.
 */
const WALLETS =
  'klarna, twint, bizum, venmo, swish, ideal, blik, cash app, 支付宝, 支付寶, 微信支付, yoomoney, мир pay, сбп';

/** Words that hardly change from one language to the next. */
export const EVERYWHERE: Language = {
  finds: `
    ^(?:auswahl|sortierung) anwenden$, ^appliquer (?:les? |la )?(?:filtres?|sélection|tri)$, ^aplicar (?:los |el |la |os |o |a )?(?:filtros?|selección|seleção)$
    ^applica (?:i |il |la )?(?:filtr[io]|selezione)$, ^применить (?:фильтры?|сортировку)$, ^(?:フィルター?|条件|絞り込み)を適用(?:する)?$, ^조건 ?적용(?:하기)?$`,
  shows: `
    ^(?:accessoires|community|cookies|downloads|events|fans|jeans|podcasts|reels|services|shirts|shorts|snacks|sneakers|streams|tickets)$`,
  coupon: '^rabatt anwenden$, ^appliquer (?:la )?(?:réduction|remise)$',
  deletes: `
    ^(?:cancel|cancelar|annuler|annulla|отменить) (?!(?:search|edit|editing|selection|upload|reply|búsqueda|edición|selección|recherche|modif|sélection|ricerca|modific|busca|edição|seleção|поиск|выбор|and|y|et|e|и)(?!\\p{L}))\\S+
    (?:another|one more) round, next \\S+ please, (?:une )?(?:autre|nouvelle) année, ancora un (?:anno|annetto|mese), ещ[её] (?:годик|месяцок|недельку)
    (?:all|everything|alles|tout|todo|tudo|tutto) (?:on|auf|sur le|al|no|sul) (?:red|black|rot|schwarz|rouge|noir|rojo|negro|vermelho|preto|rosso|nero), (?:next|nächster?|siguiente|próximo|prossimo|suivant) .*(?:out|raus|fuera|fora|fuori|dehors)$, вылетает$, 탈락\\S*$
    step down, resign, relinquish, give up (?:my|your) \\S+, zurücktreten, austreten, abgeben$, démissionner, désister, renoncer, renunciar, liberar (?:mi|minha|el|a) \\S+, rinuncia, rinunciare, dimettersi
    отказаться, 辞退, 辞任, 放弃, 退出$, 포기, 사퇴, ^block$, ^blockieren$, ^bloquer$, ^bloquear$, ^blocca$, ^заблокировать$, ^拉黑$, ^ブロック$, ^차단$`,
  // Changes that take effect, things of a house that open and close, more of something that runs out, for whom it is, and whom it calls.
  acts: `
    änderungen (?:übernehmen|anwenden), appliquer (?:les )?(?:modifications|changements|mises à jour), aplicar (?:los |las |as )?(?:cambios|modificaciones|actualizaciones|alterações|mudanças|atualizações)
    applica(?:re)? (?:le |gli )?(?:modifiche|aggiornamenti), применить (?:изменения|обновления), 应用(?:更改|修改|变更|更新), (?:変更|更新)を適用(?:する)?, 변경 ?사항 ?적용(?:하기)?
    (?:open|close) (?:(?:the|my|all|front|back) )*(?:gates?|doors?|garage|windows|blinds?|shutters?|curtains?|valves?|roof|boot|trunk|vents?)
    (?:\\S*(?:tür|tor|garage|rollladen|jalousien?|vorhänge?|ventil|schranke|dach|kofferraum)(?:en|e|s)?) (?:auf|zu|öffnen|schließen)
    (?:ouvrir|fermer) (?:(?:la|le|les|l['’]) ?)?(?:portes?|portail|garage|fenêtres|volets?|rideaux?|vannes?|barrière|toit|coffre)
    (?:abrir|cerrar|fechar) (?:(?:la|el|las|los|o|a|os|as) )?(?:puertas?|portón|portão|portas?|garaje|garagem|ventanas|janelas|persianas?|cortinas?|válvulas?|barrera|cancela|techo|teto|maletero|porta-malas)
    (?:apri|chiudi) (?:(?:la|il|le|i|l['’]) ?)?(?:port[ae]|cancello|garage|finestre|tapparelle|tende|valvol[ae]|sbarra|tetto|bagagliaio)
    (?:открыть|закрыть) (?:двер[ьи]|калитку|ворота|гараж|окна|жалюзи|шторы|кран|клапан|шлагбаум|крышу|багажник)
    (?:another|(?:one|two|a few) more|extra) (?:hours?|days?|weeks?|months?|years?|time|credits?), more (?:time|credits?|funds), (?:hours?|days?|weeks?|months?|years?) (?:more|longer), ^\\+ ?\\d+ \\p{L}+$
    noch (?:eine?|zwei|\\d+) (?:stunden?|tage?|wochen?|monate?|jahr), (?:mehr|weitere[rns]?) (?:guthaben|zeit), (?:woche|tage|monat)e?n? länger, encore (?:une?|deux|\\d+) (?:heures?|jours?|semaines?|mois|ans?), (?:heures?|jours?|semaines?|mois|ans?) de plus
    (?:horas?|días?|semanas?|mes(?:es)?|años?) más, más (?:tiempo|saldo|crédito), (?:un['’]altra|un altro|altre \\d+|altri \\d+) ?(?:ora|ore|giorno|giorni|settiman[ae]|mese|mesi|anno), più (?:tempo|credito)
    mais (?:uma?|duas|dois|\\d+) (?:horas?|dias?|semanas?|mês|meses|anos?), mais (?:tempo|crédito|saldo), ещ[её] (?:на )?(?:(?:один|одну|\\d+) )?(?:час|день|дня|дней|неделю|недели|месяц|год), больше времени
    ^(?:the )?(?:final|definitive) version$, ^endfassung$, ^version finale$, ^versión final$, ^versione finale$, ^versão final$, ^финальная версия$, ^最終版$, ^定稿$, ^최종본$
    (?:in|en|em|into|auf|a) (?:prod|production|produktion|producción|produção|produzione)$, в (?:бой|прод)$, 本番(?:へ|に), 운영 ?(?:반영|배포)
    (?:to|with|for) (?:everyone|everybody|anyone|anybody|all)$, (?:an|für|mit) alle[nr]?$, à tous$, à tout le monde, a tod[oa]s$, a tutti$, (?:pra|para|a) tod(?:o mundo|os|as)$, всем$, для всех$
    publicly, öffentlich (?:zeigen|anzeigen|machen|stellen|teilen|sichtbar), publiquement, públicamente, pubblicamente, publicamente, публично, (?:公开|公開)(?:显示|顯示|表示), 공개로
    (?:show|express) (?:my |some )?interest, interesse (?:zeigen|bekunden), montrer (?:mon |de l['’])?intérêt, mostrar interés, mostra(?:re|r)? interesse, (?:показать|проявить) интерес
    next (?:patient|customer|caller|in line|please), nächster? (?:bitte|patient|kunde), au suivant, siguiente (?:paciente|cliente), próximo (?:paciente|cliente), следующий (?:пациент|клиент)
    (?:find|search for|look for) (?:an? |my |another )?(?:drivers?|riders?|opponents?|match|partner|players?|game), (?:fahrer|gegner|mitspieler|partie) (?:suchen|finden), (?:trouver|chercher) (?:un |une )?(?:chauffeur|adversaire|partenaire|partie)
    (?:buscar|encontrar) (?:un |una |um |uma )?(?:conductor|rival|pareja|partida|motorista|adversário|parceiro), (?:cerca|trova) (?:un |una |un['’])?(?:autista|avversario|compagno|partita), (?:найти|искать) (?:водителя|соперника|напарника|игру)
    (?:pass|end|skip) (?:my |the )?turn, passer mon tour, pasar (?:de )?turno, passa(?:re|r)? (?:il turno|a vez), (?:change|switch|transfer) (?:the )?(?:owner|holder|provider|carrier|operator), (?:inhaber|anbieter|besitzer|tarif|vertrag) (?:wechseln|ändern)
    changer (?:de |le |la |d['’])?(?:titulaire|propriétaire|opérateur|forfait|formule|offre|banque), cambiar (?:de |el |la )?(?:titular|dueño|propietario|operador|compañía|tarifa|plan|banco), cambia(?:re)? (?:intestatario|proprietario|operatore|piano|tariffa|offerta)
    (?:trocar|mudar|alterar) (?:de |o |a )?(?:titular|dono|proprietário|operadora|plano|banco), (?:сменить|поменять|изменить) (?:владельца|тариф|оператора|план|банк)`,
  pays: `^(?:\\S+ )?\\S*pay$, ^(?:${either(WALLETS)})$`,
  finishes: `
    done, all done, finish, finished, complete, fertig, abschließen, terminé, terminer, listo, hecho, terminar, finalizar, pronto, concluir
    concluído, finalizado, fatto, fine, termina, concludi, готово, завершить, закончить, 完成, 完了, 完了する, 終了する, 완료, 완료하기, klaar, gotowe, bitti, tamam`,
};

/** What people choose of a thing: a size, a weight, a seat, a time, a colour. */
export const CHOICES: Language = {
  shows: new RegExp(
    [
      '^[\\d.,/:½+−–-]+$',
      '^(?:\\d?x{0,3}[sl]|m|one size)$',
      '^(?:eu|us|uk) ?\\d[\\d.,/]*$',
      '^\\d[\\d.,/]* ?(?:[cm]?m|k?g|[cm]?l|[gtm]b|oz|lbs?|in|["”″]|pcs|[ap]\\.?m\\.?|uhr|h)$',
      '^\\d+ ?[gt]b ?[+/] ?\\d+ ?[gt]b$',
      '^\\d{1,3}[a-k]$',
      // "Moss green", "Stoff Moosgrün"
      `^(?:\\p{L}+ ){0,2}(?:${COLOURS}|\\p{L}+(?:grün|blau|grau|weiß|schwarz|braun|gelb))$`,
      // "3 months", "18 photos", "41화", "Deck 6", "日K"
      '^\\d[\\d.,:/–-]* ?(?!(?:click|for)(?!\\p{L}))(?:(?![元円원])\\p{L}){1,12}\\.?$',
      '^(?!\\p{L}+(?:[aei]r|en|ть) )\\p{Ll}{3,12} \\d{1,3}$',
      '^[日周週月年时時分]K线?$',
      // "Obsidian black", "± 3 days", "m²"
      '^(?![拉表告坦抹])\\p{Script=Han}{2}[黑白红蓝绿灰粉紫棕橙银]色?$',
      '^(?:\\p{L}+ ){0,3}± ?\\d+ \\p{L}+$',
      '^(?:[ck]?m2|ft2|sq ?ft|°[cf]|km/h|mph)$',
    ].join('|'),
    'iu',
  ),
};

/** What pages call the pictures on buttons without words. An arrow or a triangle may do anything. */
export const ICONS: readonly [Meaning, RegExp][] = (
  [
    ['deletes', 'trash, bin, delete, remove, papelera, lixeira, cestino'],
    ['sends', 'send, plane, paperplane, submit'],
    ['finds', 'search, magnifier, lupe, lupa, loupe, filter, funnel, sort'],
    [
      'shows',
      `
      eye, view, menu, hamburger, bars, kebab, dots, ellipsis, more, chevron, caret, angle, next, prev, previous, left, down, expand, collapse, fullscreen, zoom, plus, minus
      info, help, question, settings?, gear, cog, sliders, grid, list, columns?, table, map, marker, calendar, clock, history, print, printer, download, copy, clipboard, edit, pencil
      star, bookmark, image, photo, gallery, volume, speaker, headphones, profile, avatar, globe, language, translate, sun, moon, theme, refresh, reload, rotate, crop, bold, italic, underline
      font, align, quote, paperclip, clip, attach, attachment, smile, smiley, emoji, chart, graph, pie, compare, ruler, hide, layers, folder, file`,
    ],
    ['closes', 'close, cross, times, x, back, undo'],
    ['basket', 'cart, basket, bag, trolley'],
  ] as const
).map(([meaning, names]) => [meaning, new RegExp(`(?<!\\p{L})(?:${either(names)})(?!\\p{L})`, 'iu')]);
