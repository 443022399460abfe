/*
 * Decides from a button's label whether pressing it does something that counts, such as sending,
 * deleting or paying. The label passes through withoutFalseFriends before the word lists in COMMIT
 * see it, while a bare yes and the payment words are looked for in the label as given. One hit is
 * enough.
 */
import { anywhere, normLabel, wholeLabel, wholeWords } from './matching.ts';
import { isPayLabel, withoutFalseFriends } from './payment.ts';

/**
 * A plain yes names no deed, so it is kept apart from COMMIT. s[íi] takes the Spanish word with or
 * without its accent.
 */
const OK = wholeLabel('ok, okay, yes, 好, 是, はい, 예, 네, s[íi], oui, да, ja, sim, ок, 確認, 確認する, 확인');

/**
 * Chinese, Japanese and Korean put no reliable spaces between words, so lookarounds sort out the
 * compounds: 送信 sends, but 送信済 is "sent" and 送信者 the sender, and 내보내기 exports although it ends in
 * 보내기.
 */
const COMMIT = [
  anywhere(`提交, 发送, 發送, 傳送, 送出, 发布, 發布, 發佈, 发表, 發表, 删除, 刪除, 移除, 清空, 注销, 註銷, 退订, 退訂, 订阅, 訂閱, 订购, 訂購, 预订, 預訂
    取消订单, 取消訂單, 确认, 确定, (?<![未不])確定, 退出登录, 登出, 卸载, 解除安裝, 恢复出厂, 格式化, 不保存, 不儲存, 放弃更改, 移到废纸篓, 移到回收站, 倒掉
    送信(?!済|者|元|日|先|トレイ|履歴), 提出(?!済|日|物|期限|履歴), 投稿(?!者|日|一覧|履歴|済), (?<!非)公開(?!鍵|範囲|日|中|済), 削除(?!済), ゴミ箱に, ログアウト, 退会
    (?<!내)보내기, 전송(?!됨|된|중|내역|기록), 제출(?!됨|된), 게시(?!판|물|자|일|글), 발행(?!일|자|처), 주문 확정, 삭제(?!됨|된), 로그아웃`),
  wholeWords(`submit, send, (?<!(?:next|previous|older|newer|latest|blog|read|view|full|this|the|a) )post, publish, tweet, delete, remove, erase
    (?:place|complete|cancel) (?:your |the |my )?order, subscribe, unsubscribe, reserve, transfer, deactivate, authori[sz]e, confirm
    sign ?out, log ?out, sign off, log off, empty (?:trash|bin|deleted items), move to (?:trash|bin|deleted items), uninstall, factory reset, discard, don['’]?t save
    enviar, publicar, transferir, eliminar, borrar, papelera, vaciar, confirmar, aceptar, cerrar sesión, desinstalar, no guardar, descartar, restablecer
    darse de baja, cancelar la suscripción, suscribirse, reservar
    envoyer, soumettre, publier, valider, confirmer, supprimer, effacer, corbeille, vider, se déconnecter, déconnexion, désinstaller, réinitialiser
    ne pas enregistrer, ignorer les modifications, se désabonner, s['’]abonner, résilier
    отправить, опубликовать, удалить, стереть, в корзину, очистить корзину, подтвердить, выйти(?! из (?:полноэкранного|режима)), сбросить, не сохранять
    выход из(?= (?!полноэкранного|режима)\\p{L}+), отписаться, подписаться, разместить
    senden, absenden, versenden, abschicken, einreichen, veröffentlichen, löschen, entfernen, papierkorb, leeren, bestätigen, abmelden, deinstallieren
    zurücksetzen, nicht speichern, verwerfen, kündigen, abonnieren, abbestellen
    excluir, apagar, remover, lixeira, esvaziar, terminar sessão, sair da conta, formatar (?:o |a )?(?:disco|unidade|volume|cartão), redefinir, não salvar
    cancelar a assinatura, finalizar (?:a )?compra`),
];

/** Whether a button with this label sends, deletes, pays or settles something. */
export function isCommitLabel(label: string | undefined): boolean {
  const text = withoutFalseFriends(label);
  // OK and isPayLabel get the label itself, not `text`, so whatever withoutFalseFriends takes out
  // cannot leave a bare yes behind.
  return COMMIT.some((words) => words.test(text)) || OK.test(normLabel(label)) || isPayLabel(label);
}
