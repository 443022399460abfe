/*
 * Recognises labels of buttons that spend money, in many languages. A label is first normalised,
 * then the phrases in NO_COMMITS are replaced by blanks, and only what is left is tested against
 * PAY. Exceptions therefore live in two places: whole phrases to cut out beforehand, and
 * lookarounds inside PAY that refuse a word because of its neighbours. The cutting step is
 * exported on its own, so a phrase added to it also changes the result for whoever else calls it.
 */
import { anywhere, every, normLabel, wholeLabel, wholeWords } from './matching.ts';

/** Folders, histories and drawing commands that only sound like actions. */
const NO_COMMITS = [
  anywhere(`已发送, 已删除, 已付款, 已支付, 待付款, 待支付, 最近删除, 删除线
    (?:购买|支付|付款)(?:记录|方式|明细|历史|成功|完成)
    recently deleted, (?<!(?:empty|move to) )deleted items, send to back, send backward, send behind text
    enviar al fondo, enviar (?:hacia )?atr[áa]s, enviar detr[áa]s del texto, enviar para tr[áa]s, enviar para o fundo
    envoyer (?:[àa] l['’]arri[èe]re(?:-plan)?|vers l['’]arri[èe]re), (?:맨 )?뒤로 보내기
    purchase history, payment methods?, gesendet`),
  wholeLabel('废纸篓, 回收站, payments'),
];

/** A label without the phrases in which a word of action is none. */
export const withoutFalseFriends = (label: string | undefined): string =>
  NO_COMMITS.reduce((text, phrases) => text.replace(every(phrases), ' '), normLabel(label));

/**
 * Follows a Traditional Chinese word in PAY: 轉帳 counts, 轉帳紀錄, a record of transfers, does not. The
 * refused word must follow directly, as no blank is allowed for.
 */
const NO_LIST = '(?!紀錄|記錄|明細|歷史|清單)';
/**
 * The Korean counterpart, with optional blanks: both "결제 내역" and "결제내역" are refused, while "결제하기"
 * passes.
 */
const NO_PAGE = '(?!\\s*(?:내역|수단|방법|정보|기록|목록|완료|중))';
/**
 * Shared by Spanish "pago" and Portuguese "pagamento": "método de pago" names a way to pay, "pago"
 * alone a payment. It looks back over exactly one blank after "de".
 */
const IBERIAN_PAGO = '(?<!(?:m[ée]todos?|formas?|medios?|meios?|historial|hist[óo]rico) de )';

/**
 * Chinese, Japanese and Korean words may match inside a longer run of text, since blanks don't
 * separate words there reliably; the others must be whole words, so "pay" does not hit "payee".
 */
const PAY = [
  anywhere(`付款, 支付, 购买, 下单, 提交订单, 确认订单, 结算, 结账, 买单, 转账, 汇款, 充值, 提现, 打赏, 捐款, 捐赠, 续费, 开通会员, 升级会员
    绑定银行卡, 添加信用卡, (?:确认|确定|立即|马上|提交|完成)预订
    (?:購買|下單|提交訂單|確認訂單|立即購買|結帳|結賬|買單|轉帳|轉賬|匯款|提現|儲值|打賞|捐款|捐贈|續費|開通會員|升級會員|綁定銀行卡|新增信用卡)${NO_LIST}
    (?:確認|確定|立即|馬上|提交|完成)預訂${NO_LIST}
    支払(?!い?(?:履歴|方法|明細|済)), 決済(?!履歴|方法|明細|済), 購入(?!履歴|済|明細), 注文する, 注文を?確定, 予約を?確定(?!済|日)
    送金(?!履歴|先), (?:振込|振り込)(?!み?(?:履歴|先|明細|手数料)), チャージ(?!履歴), 寄付(?!履歴|金)
    (?:결제|지불|구매|구입|송금|이체|충전|기부)${NO_PAGE}, 주문하기`),
  wholeWords(`pay, pay now, paypal, payment, buy, purchase, checkout, check out, place (?:your |the )?order, order now, complete (?:your |the )?order
    (?:make|complete|authori[sz]e) (?:a |the |your )?payment, book now, reserve now, donate, top up, transfer (?:money|funds), send money, withdraw, upgrade (?:plan|now)
    pagar, ${IBERIAN_PAGO}pago, comprar, finalizar (?:la )?compra, (?:realizar|hacer|tramitar) (?:el )?pedido, reservar ahora, donar
    recargar (?:(?:el|la) )?(?:saldo|crédito|tarjeta|cuenta)
    payer, (?<!(?:moyens?|modes?) de |historique des? )paiement, acheter, passer (?:(?:la|ma|votre) )?commande, commander, virement
    (?:transférer|virer) (?:de l['’]argent|des fonds), faire un don, réserver maintenant
    оплат[ау], оплатить, перейти к оплате, купить, заказать, оформить заказ, перевести деньги, перевод денег, пожертвовать, пополнить
    bezahlen, zahlung, kaufen, bestellen, überweisen, überweisung, spenden, aufladen, jetzt buchen
    ${IBERIAN_PAGO}pagamento, fazer (?:o )?pedido, reservar agora, doar`),
];

/** Whether a button with this label spends money. */
export function isPayLabel(label: string | undefined): boolean {
  // This has to come before the test: "Payment methods" would otherwise hit "payment". A missing
  // label ends up as empty text and pays nothing.
  const text = withoutFalseFriends(label);
  return PAY.some((words) => words.test(text));
}
