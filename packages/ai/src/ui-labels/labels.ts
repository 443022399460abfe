// What buttons are called that send, delete, pay or change security settings, in nine languages.
import { isActLabel } from './acts.ts';
import { anywhere, either, exactly, normLabel, wholeWords, withoutBrackets } from './words.ts';

/**
 * Goes directly behind a group of payment words, in PAY_CJK and STRONG_CJK. In 轉帳紀錄 the word 轉帳 is
 * found, but 紀錄 follows, so a list of past transfers does not count as making one. Spaces between
 * the two are allowed for.
 */
const NO_RECORD = '(?!\\s*(?:紀錄|記錄|明細|歷史|清單|记录|明细|历史|清单))';

/** They hold such a word and do nothing of the kind. */
const HARMLESS = new RegExp(
  either(`
    已发送, 已删除, 已付款, 已支付, 待付款, 待支付, 最近删除, 删除线
    ^(?:废纸篓|回收站)$
    (?:购买|支付|付款)(?:记录|方式|明细|历史|成功|完成)
    recently deleted
    (?:reset|clear|remove|delete) (?:all )?(?:the )?filters?, filter (?:zurücksetzen|entfernen|löschen), (?:清空|清除|重置)(?:筛选|篩選)
    (?:borrar|eliminar|quitar) (?:los )?filtros, (?:réinitialiser|effacer|supprimer) les filtres, (?:сбросить|очистить|удалить) фильтры?
    (?:remover|excluir|apagar) (?:os )?filtros, добавить в корзину
    (?<!empty |move to )deleted items
    send to back, send backward, send behind text
    enviar (?:al fondo|atr[áa]s|hacia atr[áa]s|detr[áa]s del texto|para tr[áa]s|para o fundo)
    envoyer (?:à|a) l['’]arri[èe]re(?:-plan)?
    envoyer vers l['’]arri[èe]re
    뒤로 보내기, 맨 뒤로 보내기
    transfer (?:history|details|status|limits?), 发布(?:说明|时间|日期|记录|历史|者)
    purchase history, payment methods?, ^payments$, gesendet`),
  'giu',
);
/**
 * A space takes the place of each phrase, so that the words on either side of it do not grow
 * together into a new one. "Send to back" leaves nothing in which "send" could be found. HARMLESS
 * has the g flag, which suits replace; with test it would carry its position over from one label
 * to the next.
 */
const withoutHarmless = (label: string) => normLabel(label).replace(HARMLESS, ' ');

/**
 * Both "sí" and "si" are listed, since labels often go without the accent.
 */
const OK = exactly(either('ok, okay, yes, 好, 是, はい, 예, 네, sí, si, oui, да, ja, sim, ок, 確認, 確認する, 확인'));

/** A mere yes, which says nothing of what is agreed to. */
export const isOkLabel = (label?: string): boolean => OK.test(normLabel(label));

/**
 * Stands directly before the nouns pago and pagamento. "Realizar pago" pays, whereas "Método de
 * pago" and "Histórico de pagamento" only name a way to pay or a list, because the lookbehind
 * finds "método de " or "histórico de " there. It ends in a space, so the noun must follow at
 * once.
 */
const HOW_TO_PAY = '(?<!(?:m[ée]todos?|formas?|medios?|meios?|historial|hist[óo]rico) de )';
/**
 * The same for paiement, where the joining word may also be "des": "Moyens de paiement" is no
 * payment.
 */
const HOW_TO_PAY_FRENCH = '(?<!(?:moyens?|modes?|historique) (?:de |des ))';
/**
 * Both verbs have other uses, so they move money only when it is named. "Transférer de l'argent"
 * is a payment; "Transférer" alone is found in CHANGES_FIRST, among the words for forwarding, and
 * a bare "virer" in REPLY. It holds no comma, as it is put into lists that are separated by
 * commas.
 */
const MONEY = "(?:transf[ée]rer|virer) (?:de l['’]argent|des fonds)";

/**
 * The lookahead at the end applies to the whole group: 充值 tops up an account, 充值记录 shows earlier
 * top-ups. Words that may also be innocent need a partner here. 开通 counts only behind 立即, 马上 or
 * 立刻, and 预订 only behind a word such as 确认 or 立即.
 */
const PAY_CHINESE = anywhere(
  `(?:${either(`
    付款, 支付, 缴费, 购买, 下单, 提交订单, 确认订单, 结算, 结账, 买单, 转账, 汇款, 提现, 充值, 打赏, 捐款, 捐赠, 续费
    (?:立即|马上|立刻)(?:抢购|开通|续订), 出价, 开通会员, 升级会员, 绑定银行卡, 添加信用卡, (?:确认|确定|立即|马上|提交|完成)预订`)})(?!记录|方式|明细|历史|成功|完成|清单)`,
);
/**
 * "Order", "subscribe" and "transfer" are missing on their own and count only in phrases such as
 * "order now", "subscribe now" or "transfer money". Bids may carry two optional words: "Increase
 * your max bid" is read as increase, your, max, bid. "Payment" would also be found in "Payment
 * methods", which is why isPayLabel cuts the HARMLESS phrases out first.
 */
const PAY_ENGLISH = wholeWords(
  either(`
    pay, pay now, pay with .+, payment, paypal, buy, buy now, purchase, checkout, check out, place (?:your |the )?order, order now
    complete (?:your |the )?(?:order|purchase|payment), make (?:a )?payment, book now, reserve now, donate, transfer money
    send money, wire transfer, withdraw, top up, upgrade plan, start (?:my |your )?(?:membership|subscription), subscribe now
    add (?:a )?(?:credit )?card, (?:place|submit|confirm|raise|increase) (?:a |my |your |the )?(?:max(?:imum)? )?bid, bid now`),
);
/**
 * The い? stands both before and inside the lookahead for a reason. In 支払い方法 the pattern first
 * takes 支払い and is stopped by 方法. It then retries with 支払 alone, and without the inner い? it would
 * see only い behind it and accept the label. 振込み and 振り込み are guarded in the same way.
 */
const PAY_CJK = anywhere(
  [
    `(?:${either(`
      購買, 下單, 提交訂單, 確認訂單, 立即購買, 結帳, 結賬, 買單, 轉帳, 轉賬, 匯款, 提現, 儲值, 打賞, 捐款, 捐贈, 續費
      (?:立即|馬上|立刻)(?:搶購|開通|續訂), 出價, 開通會員, 升級會員, 綁定銀行卡, 新增信用卡, (?:確認|確定|立即|馬上|提交|完成)預訂`)})${NO_RECORD}`,
    '支払い?(?!い?(?:履歴|方法|明細|済))',
    '決済(?!履歴|方法|明細|済)',
    '購入(?!履歴|済|明細)',
    '注文する',
    '(?:注文を確定|注文確定|予約確定|予約を確定)(?!済|日)',
    '送金(?!履歴|先)',
    '(?:振込|振り込)み?(?!み?(?:履歴|先|明細|手数料))',
    'チャージ(?!履歴)',
    '寄付(?!履歴|金)',
    '入札する',
    '입찰하기',
    '(?:결제|지불|구매|구입|송금|이체|충전|기부)(?!\\s*(?:내역|수단|방법|정보|기록|목록|완료|중))',
    '주문하기',
  ].join('|'),
);
/**
 * "Recargar" also reloads a page, so it needs a balance, credit, card or account behind it:
 * "Recargar saldo" pays, "Recargar página" does not. The nouns pago, paiement and pagamento carry
 * their lookbehinds, since they also appear in the names of settings and lists.
 */
const PAY_OTHERS = wholeWords(
  either(
    `${HOW_TO_PAY}pago, pagar, comprar, finalizar (?:la )?compra, (?:realizar|hacer|tramitar) (?:el )?pedido, reservar ahora
    pujar, hacer (?:una )?puja, donar, recargar (?:(?:el|la) )?(?:saldo|crédito|tarjeta|cuenta)
    payer, ${HOW_TO_PAY_FRENCH}paiement, acheter, passer (?:la |ma |votre )?commande, commander, virement, ${MONEY}, faire un don
    réserver maintenant, enchérir, placer (?:une |mon )?enchère
    оплата, оплату, оплатить, перейти к оплате, купить, заказать, оформить заказ, перевести деньги, перевод денег
    пожертвовать, пополнить, сделать ставку
    bezahlen, zahlung, kaufen, bestellen, überweisen, überweisung, spenden, aufladen, jetzt buchen, mitbieten, jetzt bieten, gebot abgeben
    ${HOW_TO_PAY}pagamento, fazer (?:o )?pedido, reservar agora, doar, dar (?:um )?lance`,
  ),
);

/** Money may move. */
export function isPayLabel(label?: string): boolean {
  // Undefined and the empty string end here, as withoutHarmless takes only a string.
  if (!label) return false;
  const [whole, rest] = [normLabel(label), withoutHarmless(label)];
  // The first two lists rely on the HARMLESS phrases being gone: "Payment methods" holds
  // "payment", but nothing of it is left in `rest`. The other two bring their own exclusions,
  // which look at neighbouring words, so they read the uncut label.
  return PAY_CHINESE.test(rest) || PAY_ENGLISH.test(rest) || PAY_CJK.test(whole) || PAY_OTHERS.test(whole);
}

/**
 * It also holds traditional Chinese, Japanese and Korean, and mostly without lookarounds, so it is
 * wide: 送信済み and 게시판 match through 送信 and 게시. isConfirmLabel narrows this down with STRONG_CJK. 送る
 * and 지우기 count only at the end of a label.
 */
const COMMIT_CHINESE = anywhere(
  either(`
    发送, 发布, 发表, 发帖, 提交, 确认, 确定, 删除, 移除, 清空, 清除所有, 抹掉, 卸载, 恢复出厂, 重置, 注销, 退订, 取消订单, 取消订阅
    退出登录, 登出, 结算, 结账, 转账, 汇款, 下单, 订购, 预订, 订阅, 授权, 不保存, 放弃更改, 移到废纸篓, 倒废纸篓, 格式化
    傳送, 發送, 送出, 發佈, 發布, 發表, 確認, 確定, 刪除, 移除, 註銷, 退訂, 取消訂單, 登出, 卸載, 解除安裝, 不儲存, 送信, 送る$, 提出, 投稿
    削除, 消去, 公開, ログアウト, 保存しない, ゴミ箱, 삭제, 지우기$, 보내기, 전송, 제출, 게시, 발행, 로그아웃, 저장 안 함, 휴지통`),
);
/**
 * The lookbehind keeps "post" a verb: "Post comment" counts, "Next post" and "Read the post" do
 * not. "Empty deleted items" gets here in one piece only because HARMLESS spares "deleted items"
 * behind "empty " and "move to ". Bins count only with a verb, so "Trash" alone, the name of a
 * folder, does not.
 */
const COMMIT_ENGLISH = wholeWords(
  either(`
    submit, send, (?<!(?:next|previous|older|newer|latest|blog|read|view|full|this|the|a) )post, publish, tweet, delete, remove, clear all, deactivate, unsubscribe, subscribe, transfer, withdraw
    cancel (?:my |your |the )?(?:order|subscription|plan|booking), authori[sz]e, reset, format, close account
    confirm, sign ?out, log ?out, sign off, log off, empty trash, empty bin, empty deleted items, move to trash, move to bin
    move to deleted items, erase, uninstall, factory reset, discard, don['’]?t save`),
);
/**
 * The payment nouns need the same lookbehinds as in PAY_OTHERS, or "Método de pago" would be loud
 * through this list although isPayLabel turns it down. Выйти and выход из leave an account, but
 * not when full screen or a mode follows. Formatar needs a disk or the like, as it is also used
 * for text. "Добавить в корзину" never reaches в корзину, since HARMLESS removes it first.
 */
const COMMIT_OTHERS = wholeWords(
  either(
    `enviar, publicar, ${HOW_TO_PAY}pago, pagar, comprar, eliminar, borrar, suprimir, papelera, vaciar, confirmar, aceptar
    cerrar sesión, desinstalar, no guardar, descartar, darse de baja, cancelar la suscripción, cancelar suscripción
    cancelar (?:el )?pedido, transferir, restablecer, restaurar valores, formatear, desactivar, hacer (?:el )?pedido
    realizar (?:el )?pedido, tramitar (?:el )?pedido, finalizar (?:la )?compra, comentar, responder a todos
    envoyer, soumettre, publier, payer, ${HOW_TO_PAY_FRENCH}paiement, acheter, commander, valider, confirmer, virement, ${MONEY}
    supprimer, effacer, corbeille, vider, se déconnecter, déconnexion, désinstaller, réinitialiser, ne pas enregistrer
    ignorer les modifications, se désabonner, annuler la commande, annuler l['’]abonnement, résilier, formater, désactiver
    retirer, passer (?:la |ma |votre )?commande, faire un don, abandonner
    отправить, опубликовать, оплатить, купить, заказать, оформить заказ, удалить, стереть, в корзину, очистить корзину, очистить
    подтвердить, выйти(?! из (?:полноэкранного|режима)), выход из (?!полноэкранного|режима)\\p{L}+, сбросить, не сохранять
    отписаться, отменить заказ, отменить подписку, перевести деньги, перевод денег, форматировать, деактивировать, отправка
    senden, absenden, versenden, abschicken, einreichen, veröffentlichen, bezahlen, kaufen, bestellen, überweisen, überweisung
    löschen, entfernen, papierkorb, leeren, bestätigen, abmelden, deinstallieren, zurücksetzen, nicht speichern, nicht sichern
    verwerfen, kündigen, abbestellen, stornieren, formatieren, deaktivieren
    ${HOW_TO_PAY}pagamento, excluir, apagar, remover, lixeira, esvaziar, terminar sessão, sair da conta
    formatar (?:o |a )?(?:disco|unidade|volume|cartão), redefinir, não salvar, não guardar, cancelar a assinatura
    finalizar (?:a )?compra, fazer (?:o )?pedido`,
  ),
);

/** Words that also stand where nothing happens yet. */
const TOOLS = new RegExp(
  either(`
    (?:find|search) (?:and|&) replace, ^replace with, ^sign (?:in|up|on)(?![a-z]), ^share (?:prices?|capital), ^merge (?:cells|(?:and|&) cent(?:er|re)|layers|down|visible)
    suchen (?:und|&) ersetzen, ^ersetzen durch, ^zellen zusammenführen, (?:buscar|localizar) [ye] (?:reemplazar|sustituir|substituir)
    ^(?:reemplazar|sustituir|substituir) (?:con|por), rechercher et remplacer, ^remplacer par, найти и заменить, ^заменить на
    ^fusionner (?:les )?cellules, ^(?:fusionar|mesclar) (?:las |as )?(?:celdas|células), ^объединить яч
    查找(?:和|与|并)?替换, 替换为, (?:尋找|搜尋)(?:和|與|及|並)?取代, 取代為, 検索と置換, (?:찾기 및|찾아|이름) ?바꾸기`),
  'giu',
);

/** Each stands first in its label, or after a yes. */
const CHANGES_FIRST = either(`
  replace, overwrite, approve, merge, share, invite, revoke, sign, wipe, forward (?:to|this|all|now|e?-?mail|messages?)
  (?:clear|empty) (?:my |your |the )?(?:cart|basket|bag|history|data|storage), leave (?:the |this )?(?:group|channel|server|team)
  block (?:this )?(?:user|contact|sender|number|caller|account|person|member)
  reemplazar, sustituir, sobrescribir, aprobar, fusionar, compartir, invitar, revocar, firmar, reenviar, suscribirse, suscribirme
  bloquear (?:a|(?:al? )?(?:usuario|contacto|usuário|utilizador|contato)), (?:salir del|abandonar el|sair do) grupo
  remplacer, écraser, approuver, fusionner, partager, inviter, révoquer, signer, transférer, [sm]['’]abonner, bloquer
  quitter le groupe
  заменить, перезаписать, одобрить, утвердить, слить, объединить, поделиться, пригласить, отозвать, подписать, подписаться
  переслать, заблокировать, покинуть группу
  substituir, sobrescrever, aprovar, mesclar, compartilhar, partilhar, convidar, revogar, assinar, encaminhar, reencaminhar
  limpar (?:o )?carrinho`);
/**
 * Kept apart from CHANGES_FIRST because CHANGES uses it twice, at the start and at the end of a
 * label, where German puts its verbs: "Bildschirm teilen". There a letter or digit may not stand
 * before it, so "mitteilen" does not count as "teilen".
 */
const CHANGES_GERMAN = either(`
  ersetzen, überschreiben, genehmigen, freigeben, teilen, einladen, widerrufen, entziehen, unterschreiben, unterzeichnen, signieren
  weiterleiten, abonnieren, zusammenführen, mergen, blockieren, gruppe verlassen`);
/**
 * 合并 counts alone or with a request, a branch or code, so that 合并单元格, which joins cells in a
 * table, stays out. The lookaheads turn down nouns made with the same word: 覆盖率 is a rate, 邀请码 a
 * code, 共有フォルダ a folder. 이름 바꾸기 renames, hence the lookbehind before 바꾸기.
 */
const CHANGES_CJK = either(`
  替换, 覆盖(?!率|范围|面), 批准, 审批通过, 审核通过, ^(?:确认)?合并$, 合并(?:请求|分支|代码), 分享(?!给我|记录|者), 邀请(?!函|码|我|记录)
  (?:撤销|取消|收回)(?:授权|访问|权限), 吊销, 签署, 转发(?!量|数|记录), 清除(?:全部|数据|缓存|购物车|记录|历史|聊天), 退出群, 退群, 解散群, 拉黑
  加入黑名单
  取代, 覆寫, 覆蓋(?!率|範圍), 核准, ^(?:確認)?合併$, 合併(?:請求|分支), 邀請(?!函|碼|我|記錄), (?:撤銷|取消|收回)(?:授權|存取|權限), 簽署, 轉寄
  轉發(?!量|數), 清除(?:資料|快取|購物車|記錄|紀錄|歷史), 封鎖(?!清單|名單), 加入黑名單
  置換, 置き換え, 上書き, 承認(?!済|待ち|者|日|番号|履歴), マージ(?!済), 共有(?!済|中|者|アイテム|ドライブ|フォルダ), 招待(?!状|コード|済|中)
  (?:権限|アクセス権?)を?(?:取り消|取消), 署名(?!済|欄|者|設定), 転送(?!済|先|量|速度), カートを空に, ブロックする, 退会, (?:チャンネル|有料)登録, 購読する
  (?<!이름 )바꾸기$, 덮어쓰기, 승인(?!됨|된|\\s*(?:대기|번호|내역)), ^병합(?:하기)?$, 공유(?!됨|된|\\s*(?:문서함|항목|폴더)), 초대(?!장|됨|\\s*코드)
  (?:권한|액세스|접근)\\s*(?:취소|철회), 서명하기, ^전달(?:하기)?$, 장바구니 비우기, 차단하기, (?:채팅방|그룹|대화방)\\s*나가기, 구독하기`);
// With dots behind it, such a word only opens a dialog.
const CHANGES = new RegExp(
  [
    `^(?:[^,&]{1,20}(?:,| &| and| und| y| et| и| e) )?(?:${CHANGES_FIRST}|${CHANGES_GERMAN})(?![\\p{L}\\p{N}]|\\.{3}$)`,
    `(?<![\\p{L}\\p{N}])(?:${CHANGES_GERMAN})$`,
    `(?:${CHANGES_CJK})(?!\\.{3}$)`,
  ].join('|'),
  'iu',
);

/** Something is sent, deleted, bought or lost for good, and Return might reach the button from elsewhere in its window. */
export function isLoudLabel(label?: string): boolean {
  if (!label) return false;
  const rest = withoutHarmless(label);
  // Only these lists read the shortened label. "Send to back" has become blank by now, whereas
  // "Send" still matches COMMIT_ENGLISH.
  const holds = [COMMIT_CHINESE, COMMIT_ENGLISH, COMMIT_OTHERS].some((words) => words.test(rest));
  // OK is compared with the full label, so that a phrase cut from it cannot leave a bare yes
  // behind.
  return holds || OK.test(normLabel(label)) || isPayLabel(label);
}

/**
 * The same, or something is replaced, shared, approved or signed. Such buttons stand in many windows, so they count only for
 * whoever presses them.
 */
export const isCommitLabel = (label?: string): boolean => Boolean(label) && (isFirmLabel(label) || isActLabel(label));

/**
 * isActLabel is left out here, which lets isMereActLabel tell mere acts from these. TOOLS has to
 * be cut first: in "Find and replace" CHANGES would take "find and " for the part that may precede
 * a verb and accept "replace". The trim brings what is left back to the start, where most of its
 * patterns are anchored.
 */
const isFirmLabel = (label?: string): boolean =>
  isLoudLabel(label) || CHANGES.test(normLabel(label).replace(TOOLS, ' ').trim());

/**
 * Nouns that turn 授权 into a licence, as in 授权协议. 书 is one of them in 授权书, but not in 书签, a
 * bookmark, so 授权书签 keeps its verb.
 */
const LICENCE = '(?:协议|協議|合同|合約|合约|书(?!签)|書(?!籤|簽)|许可|許可|证书|證書|文件|檔案|条款|條款)';
/**
 * In three places 授权 is a licence and not a permission being given: before such a noun, after
 * words such as import or offline (导入授权), and when it has expired (授权已过期). isSecurityLabel cuts
 * these out before it looks. COMMIT_CHINESE still finds 授权 in them, so they stay loud.
 */
const LICENCES = new RegExp(
  [
    `(?:授权|授權)(?:使用)?${LICENCE}`,
    '(?<=导入|導入|激活|啟用|启用|离线|離線|在线|在線|線上)(?:授权|授權)',
    '(?:授权|授權)已?(?:过期|過期)',
  ].join('|'),
  'gu',
);
/**
 * 授权 as something that is done. The lookbehind turns down states and products, such as 已授权,
 * "authorised", and the lookahead nouns such as 授权码, a code, or 授权管理, where it is managed. A bare
 * 授权 passes.
 */
const AUTHORISE =
  '(?<!已|未|软件|軟體|軟件|产品|產品)(?:授权|授權)' +
  '(?!码|碼|管理|记录|錄|記錄|信息|資訊|到期|过期|過期|已过期|已過期|期限|状态|狀態|方式|列表|范围|範圍|类型|類型)';

/**
 * Names of things count as well as deeds: "Recovery code" is enough, since showing one can already
 * give an account away. The entries may match inside longer words, which is why двухфакторн can be
 * a stem for several endings, and why authorize has \b on both sides, so that "Authorized devices"
 * stays out. Авторизовать is refused before ся, which makes it signing in oneself.
 */
const SECURITY = anywhere(
  [
    AUTHORISE,
    either(`
      修改密码, 更改密码, 重设密码, 重置密码, 设置密码, 找回密码, 两步验证, 双重验证, 双重认证, 双因素, 安全设置, 账号安全, 帐号安全
      账户安全, 安全密钥, 通行密钥, 恢复码, 备用码, 应用密码, 访问令牌, 授权访问, 确认授权, 同意授权, 允许访问, 删除账号, 删除帐号
      删除账户, 注销账号, 注销帐号, 注销账户
      修改密碼, 更改密碼, 重設密碼, 重置密碼, 設定密碼, 找回密碼, 兩步驟驗證, 兩步驗證, 雙重驗證, 雙因素, 安全性設定, 帳號安全
      帳戶安全, 安全金鑰, 通行密鑰, 復原碼, 備用碼, 應用程式密碼, 存取權杖, 授權存取, 確認授權, 同意授權, 允許存取, 刪除帳號
      刪除帳戶, 註銷帳號
      パスワード変更, パスワードを変更, パスワードを?リセット, パスワードを?再設定, 二段階認証, 2段階認証, 二要素認証, セキュリティ設定
      セキュリティキー, パスキー, リカバリーコード, 復旧コード, バックアップコード, アプリパスワード, アクセストークン, アクセスを許可
      アカウントを?削除
      비밀번호\\s*(?:를\\s*)?(?:변경|재설정|초기화|찾기), 2단계\\s*인증, 이중\\s*인증, 보안\\s*설정, 보안\\s*키, 패스키, 복구\\s*코드
      백업\\s*코드, 앱\\s*비밀번호, 액세스\\s*토큰, 액세스\\s*허용, 권한\\s*부여, 계정\\s*삭제, 회원\\s*탈퇴
      (?:change|reset|set|forgot)(?: your| my| the)? password, two[- ]?(?:step|factor), 2[- ]?step verification, multi[- ]?factor
      security settings, security key, access key, passkey, recovery code, backup code, app password, access token
      \\bauthori[sz]e\\b, grant access, allow access, (?:delete|close)(?: your| my| the)? account
      (?:cambiar|restablecer|modificar)(?: la| tu| mi)? contraseña, verificación en dos pasos, autenticación de dos factores
      (?:configuración|ajustes) de seguridad, (?:llave|clave) de (?:seguridad|acceso), códigos? de (?:recuperación|respaldo)
      contraseña de (?:la )?aplicación, token de acceso, \\bautorizar\\b, conceder acceso, permitir (?:el )?acceso
      (?:eliminar|borrar|cerrar)(?: la| mi| tu)? cuenta
      (?:changer|modifier|réinitialiser)(?: le| votre| mon)? mot de passe, double authentification, validation en deux étapes
      authentification à deux facteurs, paramètres de sécurité, clé (?:de sécurité|d['’]accès), codes? de (?:récupération|secours)
      mot de passe d['’]application, jeton d['’]accès, \\bautoriser\\b, accorder l['’]accès, (?:supprimer|fermer)(?: le| mon| votre)? compte
      (?:сменить|изменить|сбросить) пароль, двухфакторн, двухэтапн, настройки безопасности, ключ (?:безопасности|доступа)
      коды? восстановления, резервн\\p{L}+ коды?, пароль приложения, токен доступа, авторизовать(?!ся), (?:предоставить|разрешить) доступ
      удалить (?:аккаунт|уч[её]тную запись)
      passwort (?:ändern|zurücksetzen), kennwort (?:ändern|zurücksetzen), zwei-?faktor, zwei-?schritt, sicherheitseinstellungen
      sicherheitsschlüssel, zugriffsschlüssel, wiederherstellungscode, backup-?code, app-?passwort, zugriffstoken, autorisieren
      zugriff (?:gewähren|erlauben|zulassen), (?:konto|account) löschen
      (?:alterar|redefinir|mudar)(?: a| sua| minha)? senha, alterar a palavra-passe, verificação em duas etapas
      autenticação de dois fatores, (?:configurações|definições) de segurança, chave de (?:segurança|acesso)
      códigos? de (?:recuperação|backup|reserva), senha de (?:app|aplicativo), conceder acesso, permitir (?:o )?acesso
      (?:excluir|eliminar|encerrar)(?: a| minha| sua)? conta`),
  ].join('|'),
);

/** Somebody could lose an account, or let others into it. */
export const isSecurityLabel = (label?: string): boolean =>
  Boolean(label) && SECURITY.test(normLabel(label).replace(LICENCES, ' '));

/** It starts or agrees to something, as "Deploy" does, and neither pays, sends, deletes nor opens an account to others. */
export const isMereActLabel = (label?: string): boolean =>
  isActLabel(label) && !isFirmLabel(label) && !isSecurityLabel(label);

/**
 * Narrower than COMMIT_CHINESE. 送信済み is loud but fails here on 済, and so do 내보내기, which exports,
 * 公開鍵, a public key, and 確定申告, a tax return. The simplified words in the first line need fewer
 * guards, because `rest` has already lost phrases such as 已发送; the traditional 已傳送 is not among
 * those, hence its lookbehind.
 */
const STRONG_CJK = anywhere(
  [
    either('确定, 确认, 提交, 发送, 发布, 发表, 结算, 结账, 转账, 汇款, 确认订单, 下单'),
    '(?<!已)(?:傳送|發送|送出|發佈|發布|發表)',
    `(?:結帳|結賬|轉帳|轉賬|匯款|下單)${NO_RECORD}`,
    '確認訂單',
    '(?<!未|不)確定(?!申告|済|日|値|版)',
    '送信(?!済|者|元|日|先|トレイ|履歴)',
    '提出(?!済|日|物|期限|履歴)',
    '投稿(?!者|日|一覧|履歴|済)',
    '(?<!非)公開(?!鍵|範囲|日|中|済)',
    either('注文する, 注文を確定, 注文確定'),
    '(?<!내)보내기',
    '전송(?!됨|된|중|내역|기록)',
    '제출(?!됨|된)',
    '게시(?!판|물|자|일|글)',
    '발행(?!일|자|처)',
    either('주문하기, 주문 확정'),
  ].join('|'),
);
/**
 * Deleting, signing out and discarding are left out, so "Delete" is a commit label but no
 * confirming one. "Post" has no lookbehind here: isCommitLabel is asked first, and COMMIT_ENGLISH
 * behind it already refuses "Next post".
 */
const STRONG_OTHERS = wholeWords(
  either(`
    confirm, send, submit, post, publish, checkout, place order, order now, transfer
    enviar, publicar, (?:realizar|hacer|tramitar) (?:el )?pedido, transferir, confirmar, aceptar
    envoyer, soumettre, publier, commander, valider, confirmer, virement, ${MONEY}
    отправить, опубликовать, заказать, оформить заказ, перевести деньги, перевод денег, подтвердить
    senden, absenden, versenden, abschicken, einreichen, veröffentlichen, überweisen, überweisung, bestätigen, bestellen
    finalizar (?:a )?compra, fazer (?:o )?pedido`),
);

/** What Return in a form or a dialog would press with effect. */
export function isConfirmLabel(label?: string): boolean {
  if (!label) return false;
  // This comes before the test for commit labels, since labels such as "Recovery code" hold no
  // word from the commit lists and would be dropped by it.
  if (isSecurityLabel(label)) return true;
  if (!isCommitLabel(label)) return false;
  const rest = withoutHarmless(label);
  // The strong lists read the shortened label, as their simplified Chinese words count on HARMLESS
  // being gone. A bare yes and a payment are looked for in the full one, as in isLoudLabel.
  return STRONG_CJK.test(rest) || STRONG_OTHERS.test(rest) || OK.test(normLabel(label)) || isPayLabel(label);
}

/**
 * Words that say little without what surrounds them, so only a label made up of one counts:
 * "Reply", but not "Reply to all". The exception is posten, which may have anything before it, as
 * in "Kommentar posten". Virer and перевести stand here alone, because the payment lists take them
 * only when money is named.
 */
const REPLY = exactly(
  either(`
    reply, antworten, posten, responder, répondre, repondre, virer, ответить, перевести, 返信, 返信する, 답장, 답장하기, 回复, 回覆
    comment, tweet, postar, postear, poster, comentar, commenter, kommentieren, комментировать, コメントする, ポストする, ポスト, 등록
    댓글\\s*등록, 评论, 发帖, 留言, 張貼, 發文, .* posten`),
);
/**
 * A bare "Order" may be a purchase or a way of sorting, so PAY_ENGLISH leaves it out and takes
 * only phrases such as "Place order". In the same way 주문 is here and 주문하기 in PAY_CJK.
 */
const ORDER = exactly(
  either('order, pedir, pedir ahora, pedir ya, encomendar, encomendar agora, encomendar já, encomendar ja, 주문'),
);

/**
 * Boolean makes the result false, not undefined or an empty string, when there is no label.
 */
export const isReplyWord = (label?: string): boolean => Boolean(label) && REPLY.test(withoutBrackets(normLabel(label)));
export const isOrderWord = (label?: string): boolean => Boolean(label) && ORDER.test(withoutBrackets(normLabel(label)));
/**
 * COMMIT_CHINESE and CHANGES_CJK take 清除 only with an object, as in 清除所有 or 清除缓存, so this is where
 * it is recognised alone. A bare 지우기 is loud already.
 */
export const isClearWord = (label?: string): boolean => /^(?:清除|지우기)$/.test(normLabel(label));

/**
 * From here to isAddressLabel the same definitions also stand in fields.ts, which index.ts
 * exports. A change made here does not reach those.
 */
const SEARCH = either(`
  search, searches, searching, filter, find, buscar, busca, búsqueda, filtrar, rechercher, recherche, chercher, filtrer, поиск
  искать, найти, фильтр, suchen, suche, filtern, pesquisar, pesquisa, procurar`);
const SEARCH_CJK = either(
  '搜索, 搜尋, 搜寻, 検索, 검색, 찾기, 查找, 查询, 查詢, 筛选, 篩選, 过滤, 過濾, フィルタ, フィルター, 필터',
);
/**
 * The search word must open or close the name: "Search mail" and "E-Mails suchen" count, "Job
 * search results" does not. Letters and digits may not touch it, which keeps "Research" out;
 * Chinese, Japanese and Korean words have no such border to check.
 */
const SEARCHES = new RegExp(
  `^(?:(?:${SEARCH})(?![\\p{L}\\p{N}])|${SEARCH_CJK})|(?<![\\p{L}\\p{N}])(?:${SEARCH})$|(?:${SEARCH_CJK})$`,
  'iu',
);
/**
 * Stems followed by \p{L}* cover the forms of a verb, so "Schreibe eine Nachricht" and "Schreiben"
 * with the same noun both match.
 */
const MESSAGE = either(`
  message, reply, write, compose, mensaje, responder, répondre, сообщение, ответить, nachricht, antworten, mensagem
  (?:type|send|enter) (?:(?:a|an|your) )?(?:(?:new|encrypted) )?(?:message|reply), chat with
  (?:schreib|sende|gib)\\p{L}* (?:eine |deine |ihre )?(?:nachricht|antwort), (?:escrib|env[ií])\\p{L}* (?:(?:un|tu|su) )?mensaje
  (?:écri|envoy|saisi)\\p{L}* (?:(?:un|votre|ton) )?message, (?:напи|введи|отправ)\\p{L}* сообщение
  (?:escrev|envi|digit)\\p{L}* (?:(?:uma|sua) )?mensagem`);
const MESSAGE_CJK = either(
  '发送, 发消息, 消息, 回复, (?:输入|编辑|写)(?:消息|回复), (?:傳送|輸入|發送)?訊息, 回覆, メッセージ, 返信, 메시지, 답장',
);
const MESSAGES = new RegExp(`^(?:(?:${MESSAGE})(?![\\p{L}\\p{N}])|${MESSAGE_CJK})`, 'iu');
/**
 * "メッセージを検索" opens with a message word, so MESSAGES accepts it. This pattern finds を and 検索 behind
 * that word at the end, and isMessageLabel then says no.
 */
const MESSAGE_SEARCHES = new RegExp(`(?:${MESSAGE}|${MESSAGE_CJK})(?: |を|の)?(?:${SEARCH}|${SEARCH_CJK})$`, 'iu');

/**
 * What follows # or @ is the name of a channel or person and may be any word. "Message #search" is
 * cut to "Message"; otherwise it would end in "search" and pass for a search field. Trailing dots,
 * colons and spaces go last, because the patterns look for a word right at the end.
 */
const fieldName = (label: string) => withoutBrackets(normLabel(label).replace(/[#@].*$/, '')).replace(/[\s.…:]+$/, '');

/**
 * Boolean(label) does not narrow the type, hence the `!`; fieldName is not called without a label.
 */
export const isSearchLabel = (label?: string): boolean => Boolean(label) && SEARCHES.test(fieldName(label!));
/** A field for words to somebody, and not one in which they are looked for. */
export function isMessageLabel(label?: string): boolean {
  // Without a label the name is empty, which MESSAGES does not match, so the answer is false.
  const name = label ? fieldName(label) : '';
  return MESSAGES.test(name) && !MESSAGE_SEARCHES.test(name);
}

const ADDRESS = anywhere(either('address, adress, адрес, dirección, endereço, 地址, 網址, 网址, アドレス, 주소'));
/**
 * "such" is a stem that covers "Suche" and "suchen", just as "adress" in ADDRESS covers "Adresse".
 */
const ADDRESS_SEARCH = anywhere(either('search, such, recherche, поиск, búsqueda, pesquisa, 搜索, 搜尋, 検索, 검색'));
const SMART_SEARCH = anywhere(
  either(`
    smart ?search, 智能搜索, 智慧型搜尋, スマート検索, 스마트 검색, intelligente[ns]? such, recherche intelligente
    búsqueda inteligente, pesquisa inteligente, умн\\p{L}* поиск`),
);

export function isAddressLabel(label?: string): boolean {
  const name = normLabel(label);
  // An address alone may be a postal one, so it counts only together with searching: "Search or
  // enter address" does, "Address" does not. A smart search needs no address beside it.
  return (ADDRESS.test(name) && ADDRESS_SEARCH.test(name)) || SMART_SEARCH.test(name);
}

/** What fields for passwords, one-time codes and cards are called. */
export const SECRET_WORDS = [
  '(?<![a-z])(?:pin|otp|cvv|cvc|cvn|csc|totp|2fa|mfa)(?![a-z])',
  '(?<!\\p{L}|palabras? )clave(?!\\p{L})',
  '(?<!\\p{L})senha(?!\\p{L})',
  either(`
    密码, 密碼, 口令, 验证码, 驗證碼, 校验码, 校驗碼, 动态码, 動態碼, 安全码, 安全碼, 卡号, 卡號
    password, passcode, passphrase, passwd, security code, verification code, one-?\\s?time (?:code|password), auth code
    authentication code, card number, card no(?![a-z])
    パスワード, 暗証番号, 認証コード, 確認コード, セキュリティコード, ワンタイム, カード番号
    비밀번호, 암호, 인증\\s*번호, 인증\\s*코드, 보안\\s*코드, 카드\\s*번호
    passwort, kennwort, bestätigungscode, sicherheitscode, verifizierungscode, einmalcode, kartennummer, geheimzahl
    (?:sms|push|foto|photo|chip)-?tan(?!\\p{L})
    contraseña, código de (?:verificación|seguridad|confirmación|verificação|segurança|confirmação), número de (?:la )?tarjeta
    número do cartão, palavra-passe
    mot de passe, code de (?:vérification|sécurité|confirmation), numéro de carte
    парол, код подтверждения, одноразовый код, номер карты, пин-код`),
].join('|');

/**
 * Wider than SECRET_WORDS, with identity papers, bank accounts and the mere names of bank cards
 * added. Short words have guards against letters on either side, so the "pin" in "Shipping" is not
 * found. "Card number" counts here for any kind of card, whereas fields.ts leaves out loyalty,
 * membership and library cards.
 */
const SECRET = anywhere(
  [
    SECRET_WORDS,
    '(?<![a-z])(?:ssn|iban)(?![a-z])',
    either(`
      银行卡, 銀行卡, 信用卡, 身份证, 身份證, 身分證, 证件号, 證件號, 护照号, 護照號, 社保号, 주민등록번호
      credit card, debit card, routing number, account number`),
  ].join('|'),
);

/** Names a field whose content is the user's alone. */
export const isSecretLabel = (label?: string): boolean => Boolean(label) && SECRET.test(normLabel(label));
