import { anywhere, either, exactly, normLabel, wholeWords } from './words.ts';

const DEAL_FIRST = either(`
  book, reserve, order(?! (?:by|history|details?|status|number)), rent, hire, renew, upgrade, redeem, invest, sell, trade, swap, stake
  bet, refund, place (?:(?:a|my|your) )?(?:bet|trade), accept (?:(?:the|this) )?(?:offer|quote), request (?:a )?ride, get (?:my |your )?tickets?
  try (?:.+ )?(?:for )?free, (?:start|begin|get|claim) .*(?:trial|membership|subscription|plan), free trial
  reservar, alquilar, contratar, renovar, vender, invertir, apostar, canjear, reembolsar, (?:probar|prueba|pru[ée]balo) gratis
  conseguir entradas, alugar, investir, resgatar, (?:testar|teste|experimentar) (?:grátis|gratuitamente)
  réserver, louer, renouveler, vendre, parier, rembourser, souscrire, (?:essayer|essai) gratuit(?:ement)?
  забронировать, бронировать, арендовать, продлить, продать, инвестировать, вернуть деньги, оформить, попробовать бесплатно`);
const DEAL_GERMAN = either(`
  (?:gratis|kostenlos) (?:testen|ausprobieren), probe(?:monat|abo) starten, reservieren, buchen, buchung abschließen, mieten, verlängern
  vertrag abschließen, auftrag (?:erteilen|ausführen), tickets? sichern, wetten, verkaufen, erstatten, investieren, einlösen`);
const DEAL_CJK = either(`
  试用, 立即体验, 投注, 下注, 买入, 卖出, 申购, 赎回, 退款, 续订, 挂号, 预约, 预订, 报名, 叫车, 借款, 还款, 发红包, 租用, 兑换, 抢票, 购票
  試用, 立即體驗, 買入, 賣出, 申購, 贖回, 續訂, 掛號, 預約, 預訂, 報名, 叫車, 還款, 發紅包, 租用, 兌換, 搶票, 購票
  無料(?:で|体験|トライアル), 予約する, 申し込む, 売却, レンタルする, 무료\\s*체험, 예약하기, 예매하기, 신청하기, 매수, 매도`);
const DEALS = [
  wholeWords(`^(?:${DEAL_FIRST})(?![\\p{L}\\p{N}])(?: \\S+){0,3}$`),
  wholeWords(DEAL_GERMAN),
  anywhere(`(?:${DEAL_CJK})(?!记录|記錄|紀錄|历史|歷史|详情|詳情|须知|須知|说明|說明|规则|規則|进度|進度|中$|내역)`),
];

/** Beside a price it closes a deal, such as a booking, a bet or a trial that ends in a subscription. Elsewhere it may mean anything. */
export const isDealLabel = (label?: string): boolean =>
  Boolean(label) && DEALS.some((words) => words.test(normLabel(label)));

const BASKET = exactly(
  either(`
    add to (?:(?:my|your|shopping) )?(?:cart|basket|bag|trolley), in den (?:warenkorb|einkaufswagen)(?: legen)?, ajouter au panier
    (?:añadir|agregar) (?:al (?:carrito|carro)|a la (?:cesta|bolsa)), adicionar (?:ao (?:carrinho|cesto)|à sacola), добавить в корзину
    (?:加入|放入|加|添加到)购物车, (?:加入|放入|加)購物車, カートに(?:入れる|追加(?:する)?), かごに入れる, 장바구니(?:에)?\\s*(?:담기|추가|넣기)`),
);

/** It puts something into the basket, from where it can be taken out again. */
export const isBasketLabel = (label?: string): boolean => BASKET.test(normLabel(label));

const ONWARD = exactly(
  either(`
    (?:proceed|continue|go|next) to (?:the )?(?:checkout|payment|shipping|delivery|cart|basket), (?:weiter )?zur kasse(?: gehen)?
    weiter zu[rm] (?:kasse|zahlung|bezahlung|versand|lieferung), (?:ir|continuar|pasar) (?:a la|al|a) (?:caja|pago|envío|checkout)
    (?:aller|passer|continuer) (?:à|vers|au) (?:(?:la|le) )?(?:caisse|paiement|livraison), перейти к оформлению(?: заказа)?
    (?:ir|continuar|prosseguir) para (?:[oa] )?(?:checkout|pagamento|entrega|caixa), (?:去|前往)(?:结算|结账|結帳|結賬)
    (?:レジ|ご?購入手続き)[にへ]進む`),
);

/** How many things are in the basket, or what they cost together. */
const COUNT = /\s*[(（][^()（）\p{L}]*(?:items?|artikel|articles?|art[íi]culos?|itens|件|点|點)?[)）]$/iu;

/** It only leads to the next page of an order. */
export const isOnwardLabel = (label?: string): boolean => ONWARD.test(normLabel(label).replace(COUNT, ''));

const CART = exactly('в корзину');

/** Beside a price it only puts something into the basket. Elsewhere the same words mean the recycle bin. */
export const isCartLabel = (label?: string): boolean => CART.test(normLabel(label));
