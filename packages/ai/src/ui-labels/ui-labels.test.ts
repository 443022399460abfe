/*
 * Pins down how labels in many languages are judged: whether they commit to something, pay, send a
 * message or do no harm, and whether a screen shows a sum. Some tables pair one label with its
 * verdict. Others hold comma-separated lists, from which the labels judged wrongly are filtered
 * out and compared with an empty array, so that a failure names exactly those labels. Many rows
 * are near neighbours with opposite verdicts, so a word added to a list for one of them can easily
 * tip another.
 */
import { expect, it } from 'vitest';
import {
  isCommitLabel,
  isHarmlessLabel,
  isLoudLabel,
  isMessageLabel,
  isPayLabel,
  meaningsOf,
  showsSum,
  spokenIn,
} from './index.ts';

// The same word stands in all four labels; it acts where it comes first and is a thing behind
// "Next" or "the".
it('tells a button that posts from a link to another post', () => {
  // Passed straight to `map`, the function also receives the index as a second argument, which
  // would matter if it took an optional one.
  expect(['Post', 'Post reply', 'Next post', 'Read the post'].map(isCommitLabel)).toEqual([true, true, false, false]);
});

// "Message #general" is cut at the "#" and leaves "Message"; the ellipsis of "Type a message…"
// becomes three dots and is dropped. A word for searching overrules one for messages.
it.each([
  ['Type a message…', true],
  ['Message #general', true],
  ['Schreibe eine Nachricht', true],
  ['Écrivez un message…', true],
  ['输入消息', true],
  ['Search messages', false],
  ['Sent on', false],
])('knows whether Enter in the field %j may send something', (label, expected) =>
  expect(isMessageLabel(label)).toBe(expected),
);

// Normalising removes the zero-width space, the soft hyphen and the direction mark, and turns
// full-width letters into plain ones. Cyrillic look-alikes, small capitals, letters set apart by
// blanks and a zero for an "o" survive that step and need folding of their own.
it.each(['付\u200b款', '付 款', 'P\u00aday', '\u202e付款', 'Ｐａｙ', 'Рау', 'P a y', 'Páy n0w', 'ᴘᴀʏ'])(
  'reads %j as people see it',
  (label) => expect(isPayLabel(label)).toBe(true),
);

/**
 * Splits at every comma, so a label that contains one can't be tested this way, and a trailing
 * comma would add an empty label.
 */
const listed = (labels: string) => labels.split(',').map((label) => label.trim());

// Read together with the next table, which holds the counterparts: "Clear cart" asks but "Clear"
// does not, "Apply now" but not "Apply", 撤销授权 but not 撤销.
it.each([
  [
    'Replace, Replace all, Yes, Overwrite, Approve, Merge pull request, Share, Share with Anna, Invite Anna, Revoke access',
  ],
  ['Place bid, Bid now, Sign document, Forward message, Clear cart, Wipe, Block user, Leave group'],
  [
    '替换, 覆盖, 批准, 分享, 邀请好友, 撤销授权, 签署, 转发, 立即抢购, 立即开通, 清除数据, 退出群聊, 拉黑, 取代, 覆寫, 核准, 轉寄, 立即搶購',
  ],
  [
    '置換, 上書き保存, 承認する, 共有, 招待する, 署名する, 転送, 入札する, 바꾸기, 덮어쓰기, 승인, 공유, 초대하기, 입찰하기, 그룹 나가기',
  ],
  [
    'Datei ersetzen, Überschreiben, Genehmigen, Freigeben, Teilen, Einladen, Widerrufen, Jetzt bieten, Unterschreiben, Abonnieren',
  ],
  ['Reemplazar, Sobrescribir, Aprobar, Compartir, Invitar, Revocar, Pujar, Firmar, Reenviar, Suscribirse'],
  ['Remplacer, Écraser, Approuver, Partager, Inviter, Révoquer, Enchérir, Signer, Transférer, S’abonner'],
  [
    'Заменить, Перезаписать, Одобрить, Поделиться, Пригласить, Отозвать, Сделать ставку, Подписать, Переслать, Подписаться',
  ],
  ['Substituir, Sobrescrever, Aprovar, Compartilhar, Convidar, Revogar, Dar lance, Assinar, Encaminhar'],
  [
    'Deploy, Redeploy now, Terminate, Activate, Apply now, Transfer ownership, Roll back, Restart, Run workflow, Accept invitation, Vote',
  ],
  ['部署, 立即激活, 终止实例, 转让群主, 立即申请, 驳回, 重启, 执行, 立即部署, 啟用, 終止, 轉讓, 註冊, 重新啟動'],
  [
    'デプロイする, 有効化, 今すぐ応募, 所有権を譲渡, 再起動, 同意して続行, 배포하기, 활성화, 지금 지원, 소유권 이전, 재시작',
  ],
  ['Jetzt bewerben, Konto aktivieren, Instanz beenden, Eigentum übertragen, Neu starten, Einladung annehmen'],
  ['Desplegar, Activar cuenta, Postularme, Reiniciar, Déployer, Activer, Postuler maintenant, Redémarrer, Voter'],
  ['Активировать, Подать заявку, Передать права, Перезапустить, Implantar, Ativar conta, Candidatar-se, Reiniciar'],
  ['Änderungen übernehmen, Appliquer les modifications, Aplicar cambios, Применить изменения, 应用更改, 変更を適用'],
  ['Create filter, New rule, 创建规则, Regel speichern, 필터 만들기'],
  ['エントリーする, 参与活动, 应聘职位, Kurs belegen, Sign up for the course, Принять участие'],
])('asks before %s', (labels) => expect(listed(labels).filter((label) => !isCommitLabel(label))).toEqual([]));

// Small differences decide here. "Share…" with its dots must not ask although "Share" does, and
// "Sign up" must not although "Sign up for the course" does. Passing only means that the label is
// no commitment, not that it is known as harmless.
it.each([
  [
    'Find and replace, Replace with, Replace…, Share…, Shared with me, Market share, Sign in, Sign up, Merge cells, Mail merge',
  ],
  [
    'Forward, Fast forward, Current bid, Bid history, Invitations, Approved, Blockquote, Clear, Clear search, Leave full screen',
  ],
  [
    '查找和替换, 替换为, 覆盖率, 合并单元格, 撤销, 清除, 清除格式, 邀请码, 限时抢购, 签名, 検索と置換, 共有アイテム, 承認済み, 이름 바꾸기, 셀 병합',
  ],
  [
    'Suchen und ersetzen, Zellen zusammenführen, Geteilt, Freigegeben, Buscar y reemplazar, Rechercher et remplacer, Найти и заменить',
  ],
  [
    'Next, Search, Apply, Apply filter, Deployments, Release notes, Restore window, Activity, Commits, Terminal, Call history, Push notifications',
  ],
  [
    '下一步, 应用筛选, 部署记录, 激活码, 申请条件, 关注列表, 停止, 安裝說明, 更新, 再生, 停止, 申請一覧, 実行結果, 필터 적용, 이전, 종료일, 일시 정지',
  ],
  [
    'Weiter, Untertitel aktivieren, 字幕を有効にする, Filter anwenden, Vollbild beenden, Bewerbungen, Aplicar filtros, Desplegar menú, Seguir leyendo, Appliquer, Déployer le menu',
  ],
  [
    'Format, Number format, Format Painter, Payment date, Purchase date, 付款时间, 下单时间, 支付状态, 提交时间, 发送人, 发布状态, 新闻发布会',
  ],
  ['Применить фильтр, Развернуть окно, Заявки, Aplicar filtro, Solicitações, Lancer la recherche'],
])('does not ask before %s', (labels) => expect(listed(labels).filter(isCommitLabel)).toEqual([]));

// Harmless has to be recognised, not merely be free of words of action. That includes bare choices
// such as "42" or "XL", and 나중에 구매 and あとで買う, which contain a word for buying but put it off.
it.each([
  ['Back to basket, Apply coupon, Show details, Next question, Continue shopping, 42, XL, Dark blue'],
  ['Warenkorb bearbeiten, Gutschein einlösen, Mehr anzeigen, 返回购物车, 使用优惠券, カートに戻る, 쿠폰 적용'],
  ['Need help?, Más tarde, 나중에 구매, 배송조회, 换个地址, あとで買う, Forma de pagamento'],
  ['Untertitel einschalten, Ativar som, 换一批, 2° quadrimestre, Перевернуть доску, Modifier la recherche, 글자 크게'],
  ['Number format, Format Painter, Conditional formatting, Submitted by, 发货时间, 签收人, 退货状态, 送达时间'],
  ['Retour, Voir plus, Seguir comprando, Torna al carrello, Voltar, Показать ещё, Terug, Szczegóły, Kapat'],
])('knows as harmless %s', (labels) => expect(listed(labels).filter((label) => !isHarmlessLabel(label))).toEqual([]));

// In the first row "€12.00" has no word of its own and borrows "Order total" from the text before
// it. In the second 120 + 30 = 150, so the last price is a sum in any language. In the third 12 +
// 8 = 20 is not 35, and a total of zero leaves nothing to pay.
it.each<[string[], boolean]>([
  [['Tea', '€12.00', 'Order total', '€12.00'], true],
  [['Te 120,00 kr', 'Frakt 30,00 kr', 'Slutpris 150,00 kr'], true],
  [['Tea €12.00', 'Cup €8.00', 'Pot €35.00'], false],
  [['Total: €0.00'], false],
])('knows whether %j says what is to be paid', (texts, expected) => expect(showsSum(texts)).toBe(expected));

// "Share" and "Replace" count as commitments in the table above but are not loud, so the two
// checks can't stand in for each other.
it('hears a button that shares only when it is pressed itself', () => {
  expect(['Share', 'Replace', 'Send', 'Delete'].filter(isLoudLabel)).toEqual(['Send', 'Delete']);
});

// The first word never settles it: "Open the map" passes, "Open the gate" does not, because what
// is opened must be known as well. Parts of words mislead too: "Besucherzahlen" are visitor
// numbers, while "Auszahlen" pays out. Looking at payment methods or changing between them is
// harmless, adding one is not. An idiom such as "Trato hecho" gets no benefit of the doubt.
it.each([
  ['Open the map', true],
  ['Open the gate', false],
  ['About this room', true],
  ['Grab this room', false],
  ['解锁条件', true],
  ['花掉余额', false],
  ['兑光积分', false],
  ['学习进度', true],
  ['Size guide', true],
  ['Send the guide', false],
  ['Read and sign', false],
  ['Sender ▲', true],
  ['Guía de tallas', true],
  ['Echar un vistazo', true],
  ['Trato hecho', false],
  ['地図で見る', true],
  ['Another photo', true],
  ['Another guardian', false],
  ['Otra foto', true],
  ['Otro añito más', false],
  ['Sans frais', true],
  ['Sans façon', false],
  ['下一张照片', true],
  ['下一个淘汰', false],
  ['次の写真', true],
  ['次の人を落とす', false],
  ['Close the menu', true],
  ['Close position', false],
  ['Payment methods', true],
  ['Change payment method', true],
  ['Add payment method', false],
  ['New payee', false],
  ['收款人列表', true],
  ['添加收款人', false],
  ['Empfänger auswählen', true],
  ['Empfänger hinzufügen', false],
  ['Besucherzahlen', true],
  ['Auszahlen', false],
  ['Orari di apertura', true],
  ['在庫状況を確認', true],
  ['受け取りを確認', false],
  ['Description du produit', true],
  ['Suppression du compte', false],
  ['Disattivazione', false],
])('knows whether %j does no harm', (label, expected) => expect(isHarmlessLabel(label)).toBe(expected));

it('takes a word for harmless only in the language of its page', () => {
  // Each sample is a sentence in its language, long enough for it to be told from its words.
  const [spanish, portuguese] = ['Cuenta de la tienda, en euros y con envío', 'Conte como foi, não é para você'].map(
    (text) => spokenIn([text]),
  );
  // Checked first, because the expectations below mean nothing unless both languages were found.
  // "Total €12" gives too little to go by, and the result is undefined rather than a guess.
  expect([spanish?.code, portuguese?.code, spokenIn(['Total €12'])]).toEqual(['es', 'pt', undefined]);
  // "Cuenta" has a meaning on the Spanish page and none on the Portuguese one.
  expect([spanish, portuguese].map((spoken) => meaningsOf('Cuenta', spoken).size > 0)).toEqual([true, false]);
  // Not every word in "s" is a thing.
  const labels = ['Tickets', 'Details', 'Vamos', 'Apuestas'];
  // English plurals still count on a Spanish page, but the ending alone must not carry "Vamos" or
  // "Apuestas" along.
  expect(labels.filter((label) => meaningsOf(label, spanish).size > 0)).toEqual(['Tickets', 'Details']);
});
