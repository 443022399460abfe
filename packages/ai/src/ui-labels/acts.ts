// What buttons are called that start, stop, apply for or agree to something in a person's name.
import { either, normLabel } from './words.ts';

/**
 * Only the word straight after the matched phrase is held against this list, and it must be a
 * whole word. "Commit history" is therefore no act, while "install update history" still is one,
 * because "update" comes first. Entries of two words work the same way: "enable dark mode" and
 * "push to talk" drop out.
 */
const NOT_ENGLISH = either(`
  history, logs?, notes?, dates?, status, settings, options, details?, guide, guidelines, lists?, results?, reports?, window, windows, tabs?, session
  down, size, summary, pages?, dark mode, light mode, preview, view, filters?, notifications?, subtitles, captions, episode, to talk, year`);
/**
 * Matched at the start of the label, so more words may follow: "deploy to production" counts
 * through "deploy". A verb that is too common to stand on its own is listed only with its object,
 * such as "run" with "query" or "drop" with "table". Backslashes are doubled because the text is
 * an ordinary template string that later becomes a regular expression.
 */
const ENGLISH = either(`
  (?:re|un)?deploy, terminate, (?:re|de)?activate, (?:easy|quick) apply, apply now, apply (?:for|online), apply (?:changes|updates?|migrations?|patch)
  apply to (?:this|the) (?:job|position|role), roll ?back, revert, restore, promote, demote, release, go live, destroy, truncate, purge, flush, prune
  shut ?down, restart, reboot, power off, force (?:quit|push|stop), push, commit, kill, execute, detach, migrate, reinstall, install, downgrade
  (?:update|upgrade) (?:now|all), clean ?up, empty (?:spam|junk), rerun, re-run, trigger, launch (?:now|instance|campaign)
  (?:end|stop) (?:the )?(?:task|process|instance|server|service|container|machine|build|job|call|meeting|session|subscription|membership|contract|stream)
  drop (?:table|database|schema|collection|index|column), run (?:the )?(?:query|workflow|pipeline|job|jobs|script|command|migration|deployment|action)
  enable, disable, suspend, (?:un)?mute (?:user|member|participant), ban, unban, kick, grant, freeze, make (?:\\S+ )?(?:admin|owner|public|private), set as (?:admin|owner)
  change (?:visibility|owner|ownership), add (?:\\S+ )?(?:member|members|collaborator|collaborators|admin|admins|guest|guests), assign (?:role|to)
  (?:un)?lock (?:account|user|device|card), (?:un|dis)(?:link|connect) (?:\\S+ )?(?:account|wallet|bank), connect (?:with|wallet), archive (?:this )?(?:repository|project|channel)
  (?:accept|decline|reject|deny|refuse) (?:(?:the|this|an?|my|your|all) )?(?:invitations?|invites?|offers?|requests?|terms|transfers?|orders?|jobs?|proposals?|contracts?|quotes?|applications?|applicants?|claims?|calls?)
  i agree, agree, agree (?:and|&) .+, report (?:user|abuse|post|spam|comment|message|this), mark as (?:spam|junk|paid|sold|shipped), move to (?:spam|junk)
  vote, cast (?:my |your )?vote, join (?:now|(?:the )?(?:group|meeting|team|channel|server|community|waitlist|waiting list|call)), register, register now
  create (?:an? |my |your )?(?:free )?account, enrol+, enrol+ now, rsvp
  (?:book|schedule|make|request) (?:an? |my |your )?(?:appointment|reservation|meeting|visit|viewing|call|table|pickup), reserve (?:a )?table, schedule (?:post|send|email|tweet)
  cancel (?:my |your |the |this )?(?:appointment|reservation|membership|meeting|event|registration|trip|flight|contract|account|transfer|payment|delivery)
  (?:request|issue) (?:an? )?(?:refund|payout|withdrawal|access|review), refund, (?:close|reopen) (?:the |this )?(?:issue|ticket|case|position|pull request)
  (?:create|open|new) (?:draft )?(?:release|pull request|merge request), (?:squash|rebase) and merge, call now, call back, (?:video|voice|audio) call, start (?:an? )?(?:\\S+ )?(?:call|stream)
  charge (?:card|now|customer), liquidate, write off, ship (?:order|now|items?), claim (?:now|offer|reward|prize), notify (?:all|everyone), broadcast`);
/** Alone they act in the person's name; among other words they mean anything. */
const ENGLISH_ALONE = either(
  'call, dial, like, follow, unfollow, follow back, upvote, downvote, repost, retweet, add friend, unfriend, empty',
);

/**
 * Some verbs have a harmless second sense, which a lookahead takes out: "desplegar" counts, but
 * "desplegar el menú" only unfolds a menu, and "terminar de" means to finish doing something.
 * Verbs that need an object or an ending carry it in the entry, as in "crear cuenta" or
 * "registrarme".
 */
const SPANISH = either(`
  activar, habilitar, deshabilitar, terminar(?! de ), desplegar(?! (?:el |la |los |las )?(?:menú|lista|todo|opciones|panel)), implementar, revertir, restaurar, reiniciar, destruir, ejecutar, lanzar
  solicitar, postular(?:me|se)?, inscribir(?:me|se), registrar(?:me|se), crear (?:una |mi )?cuenta, pedir cita, instalar, actualizar ahora, votar, denunciar, suspender, expulsar
  unir(?:me|se) (?:al?|ahora).*, unir(?:me|se), conceder, rechazar (?:la |el )?(?:invitación|solicitud|oferta), llamar, detener (?:la |el )?(?:instancia|proceso|servidor|servicio)`);
/**
 * "Seguir" also means to go on, so "seguir leyendo" must not count. That is why these match only
 * as the whole label.
 */
const SPANISH_ALONE = either('seguir, dejar de seguir, me gusta');

/**
 * Shares one pattern with Spanish, French and Russian, so an exception has to stand in every list
 * that has the word. If "terminar" lost its lookahead here, "terminar de ver" would match even
 * though the Spanish entry refuses it.
 */
const PORTUGUESE = either(`
  implantar, ativar, desativar, encerrar, terminar(?! de ), reverter, restaurar, reiniciar, destruir, executar, lançar, solicitar, candidatar(?:-se|-me)?, inscrever(?:-se|-me)?
  regist(?:r)?ar(?:-se|-me), criar (?:uma |minha )?conta, agendar, marcar consulta, instalar, atualizar agora, votar, denunciar, suspender, expulsar, participar
  (?:aceitar|recusar|rejeitar) (?:o |a )?(?:convite|pedido|oferta|solicitação|proposta), conceder, desligar, parar (?:a |o )?(?:instância|processo|servidor|serviço)`);
/**
 * "Ligar" is both to phone and to switch on, so it counts only when nothing follows.
 */
const PORTUGUESE_ALONE = either('seguir, deixar de seguir, curtir, gostar, gosto, ligar');

/**
 * "Déployer" has the same double sense as the Spanish "desplegar": "déployer le menu" is left out.
 * Both the straight and the curly apostrophe are accepted, since pages use either.
 */
const FRENCH = either(`
  déployer(?! (?:(?:le|la|les) )?(?:menu|liste|tout|toutes|options|panneau)), mettre en (?:production|ligne), activer, terminer, restaurer, rétablir, redémarrer, éteindre, détruire, exécuter, lancer
  postuler, candidater, demander (?:un|une|le|la|l['’]).+, faire une demande, [sm]['’]inscrire, créer (?:un |mon )?compte, prendre rendez-vous, installer, mettre à jour maintenant
  voter pour, signaler, suspendre, exclure, bannir, rejoindre, accorder, (?:accepter|refuser) (?:l['’]|la |le |cette )?(?:invitation|offre|demande|conditions|proposition), appeler
  arrêter (?:l['’]|le |la )?(?:instance|processus|serveur|service)`);
/**
 * "Accepter" alone counts, and so does "accepter l'offre" through the list above, but "accepter
 * les cookies" matches neither.
 */
const FRENCH_ALONE = either("voter, suivre, ne plus suivre, j['’]aime, demander, arrêter, accepter");

/**
 * "Развернуть" also means to expand, so it needs an object or a place after it, such as
 * "развернуть приложение". "Перезагрузить" counts unless it is the page that gets reloaded.
 */
const RUSSIAN = either(`
  развернуть (?:приложение|сервис|на сервере|в .+), задеплоить, активировать, деактивировать, завершить, остановить, выпустить, откатить, восстановить, перезапустить, перезагрузить(?! страницу), выключить
  уничтожить, выполнить, запустить, подать заявку, откликнуться, передать (?:права|владение), зарегистрироваться, создать (?:аккаунт|учётную запись|учетную запись), записаться, установить, обновить сейчас
  проголосовать, пожаловаться, приостановить, исключить, вступить, присоединиться, предоставить, позвонить, отключить
  (?:принять|отклонить) (?:приглашение|заявку|запрос|предложение|условия|заказ)`);
/**
 * With an object, "принять" and "отклонить" go through the list above, which names the objects
 * that count.
 */
const RUSSIAN_ALONE = either('нравится, принять, отклонить');

/**
 * Unlike the English exceptions, these may stand anywhere later in the label, because articles
 * come between: "activer les sous-titres" is refused at its last word, while "activer le compte"
 * passes.
 */
const NOT_OTHERS = either(`
  filtros?, recherche, búsqueda, busca, pesquisa, поиск, historial, histórico, historique, историю?, фильтры?, ventana, janela, fenêtre, окно, leyendo, comprando, lendo, ma commande, modo, mode, режим, notificaciones, notificações, notifications, уведомления, subtítulos, sous-titres, legendas`);

/**
 * German puts the verb last, so these must end the label, with at most three words before them:
 * "Konto jetzt aktivieren" counts. Entries of two words keep a common verb narrow: "Spiel neu
 * starten" matches, a bare "starten" does not.
 */
const GERMAN = either(`
  bereitstellen, ausrollen, deployen, aktivieren, beenden, zurückrollen, wiederherstellen, neu starten, neustarten, herunterfahren, zerstören, vernichten, ausführen, stilllegen, auflösen
  bewerben, beantragen, anfordern, übertragen, freischalten, sperren, entsperren, zustimmen, annehmen, ablehnen, registrieren, termin buchen, vereinbaren, installieren, jetzt aktualisieren, abstimmen
  beitreten, teilnehmen, anrufen, erteilen, konto erstellen, missbrauch melden, rauswerfen, stoppen`);
/**
 * "Termin buchen" is in the list above; without that noun, "buchen" counts only as the whole
 * label.
 */
const GERMAN_ALONE = either('folgen, nicht mehr folgen, entfolgen, gefällt mir, melden, buchen');
/**
 * These are looked for before the verb, as whole words followed by a space. "Vollbild aktivieren"
 * and "Benachrichtigungen aktivieren" change only the view or the settings and are refused.
 */
const NOT_GERMAN = either(`
  alle[sn]?, filter, suche, vollbild, vollbildmodus, präsentation, bearbeitung, vorschau, modus, dunkelmodus, ansicht, benachrichtigungen, ton, untertitel, cookies, fenster`);

/**
 * Optional words of haste, repetition or assent before a Chinese verb, so that "立即部署" matches like
 * "部署". If taking one leaves no known verb, the expression backs up and tries without it: "重新啟動"
 * matches as an entry of its own.
 */
const SCOPE = '(?:立即|马上|馬上|立刻|现在|現在|一键|一鍵|确认|確認|强制|強制|重新|批量|我要|是的?[，,]?)?';
/**
 * Chinese has no spaces to mark the end of a word, so an entry matches as a mere beginning and
 * NOT_CHINESE has to sort out the compounds. Broad verbs are tied to an object: "取消预约" counts, a
 * bare "取消" does not.
 */
const CHINESE = either(`
  部署, 发版, 回滚, 终止, 激活, 停用, 禁用, 启用, 封禁, 解封, 封号, 踢出, 移出群, 禁言, 转让, 移交, 设为(?:管理员|群主|公开|私密), 申请, 同意, 接受(?:邀请|申请|条款|报价), 驳回
  拒绝(?:邀请|申请|请求|订单), 通过(?:申请|验证|好友), 审批, 举报, 取消关注, 点赞, 投票, 加(?:为)?好友, 添加好友, 加入(?:群|会议|团队|组织|频道), 报名, 注册, 预约, 挂号
  取消(?:预约|会议|报名|预订|挂号|转账|自动续费), (?:结束|停止)(?:会议|进程|任务|通话|实例|服务|直播), 开始直播, 重启, 关机, 销毁, 还原, 恢复(?:备份|默认|出厂), 执行, 安装, 降级, 迁移, 拨打, 呼叫
  群发, 发货, 退货, 解绑, 绑定, 解除绑定, 挂失, 冻结, 解冻, 运行(?:脚本|命令|查询|任务|工作流), 退款, 创建(?:账号|账户|实例)
  發版, 回滾, 終止, 啟動實例, 啟用, 停權, 踢出, 禁言, 轉讓, 轉移, 設為(?:管理員|公開|私人), 申請, 接受(?:邀請|申請|條款|報價), 駁回, 拒絕(?:邀請|申請|請求|訂單), 通過(?:申請|驗證), 審批, 檢舉
  取消追蹤, 按讚, 新增好友, 加入(?:群組|會議|團隊|頻道), 報名, 註冊, 預約, 掛號, 取消(?:預約|會議|報名|預訂|轉帳), (?:結束|停止)(?:會議|程序|工作|通話|執行個體|服務|直播), 重新啟動, 重開機, 關機, 銷毀, 還原
  恢復(?:備份|預設|原廠), 執行, 安裝, 降級, 遷移, 撥打, 出貨, 退貨, 解除綁定, 綁定, 掛失, 凍結, 解凍, 退款, 建立(?:帳號|帳戶)`);
/**
 * "恢复默认设置" has to be listed here: the list above finds "恢复默认", but NOT_CHINESE then refuses it for
 * "设置". "更新" needs one of the words in front, as in "立即更新".
 */
const CHINESE_ALONE = either(
  '恢复(?:默认|出厂)设置, 恢復(?:預設|原廠)設定, 上线, 下线, 上架, 下架, 关注, 通过, 公开, (?:立即|马上|确认|一键|全部)(?:升级|更新|领取|提取), 上線, 下線, 追蹤, 通過, (?:立即|馬上|確認|一鍵|全部)(?:升級|更新|領取|提取)',
);
/**
 * Looked for anywhere after the verb, since they turn it into a noun or a page: "激活码" is a code
 * and "部署记录" a log. Those with $ count only at the very end, because the character is also part of
 * other words: "申请人" is refused, "申请人工服务" is not.
 */
const NOT_CHINESE = either(`
  码, 记录, 历史, 状态, 日志, 说明, 教程, 列表, 条件, 时间, 日期, 结果, 方式, 指南, 文档, 须知, 中$, 率, 数, 量, 成功, 完成, 失败, 名单, 规则, 进度, 详情, 设置, 管理, 人$, 者, 书$, 表$, 包$, 信息, 窗口, 窗格, 计划, 筛选
  碼, 記錄, 紀錄, 歷史, 狀態, 日誌, 說明, 教學, 清單, 條件, 時間, 結果, 指南, 一覧, 履歴, 済, 中, ページ, 日,  文件, 須知, 數, 規則, 進度, 詳情, 設定, 資訊, 視窗, 篩選`);

/**
 * The label must end here, apart from する, む or る, so some entries are stems: "申し込む" is 申し込 plus む.
 * An object with を, に or へ may come before, as in "アプリをデプロイする". "更新する" and "登録する" are spelled out
 * because the bare nouns are too vague to count.
 */
const JAPANESE = either(`
  デプロイ, 有効化, 無効化, 有効に, 無効に, アクティベート, 応募, 申し込み?, 申込み?, 申請, 譲渡, リリース, ロールバック, 復元, 再起動, シャットダウン, 破棄, 実行, 凍結, 同意, 同意して続行, 承諾, 却下, 拒否
  通報, フォロー, フォロー解除, いいね, 投票, 会員登録, 新規登録, 予約, インストール, 更新する, 発送, 返品, 登録する, 解約, 追放, 友達追加, 友だち追加, 参加, 電話をかけ, 発信, 移行`);
/**
 * Up to two words may come before and 하기 or 하다 after, as in "지금 배포하기". Ending or stopping needs
 * its object: "서버 종료" counts, "종료" alone does not.
 */
const KOREAN = either(`
  배포, 활성화, 비활성화, 지원, 신청, (?:소유권|권한|계정|도메인)\\s*이전, 양도, 릴리스, 롤백, 복원, 재시작, 실행, 동의,
  (?:인스턴스|서비스|서버|프로세스|작업|회의|계정|시스템)\\s*(?:종료|정지|중지), 동의하고 계속, 수락, 거절, 신고, 팔로우, 언팔로우, 좋아요, 투표, 가입, 회원가입, 예약, 설치
  지금 업데이트, 전화 걸기, 발송, 반품, 해지, 추방, 친구 추가, 차단, 참여, 환불`);

/**
 * One pattern for each way a language builds its labels: verb first, verb last or whole label.
 * Word ends are tested with \p{L} and \p{N}, since \b knows only ASCII letters and would fail
 * after "é" or Cyrillic. Where the verb comes first, three closing dots refuse the label. Keep the
 * g flag away: test() would then remember its position between calls and miss labels.
 */
const ACTS = [
  `^(?:(?:yes|save|build|confirm|review)(?:,| and| &) )?(?:${ENGLISH})(?![\\p{L}\\p{N}'’-]|\\.{3}$| (?:${NOT_ENGLISH})(?![\\p{L}\\p{N}]))`,
  `^(?:${[SPANISH, PORTUGUESE, FRENCH, RUSSIAN].join('|')})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT_OTHERS})(?![\\p{L}\\p{N}]))`,
  `^(?!(?:.* )?(?:${NOT_GERMAN}) )(?:\\S+ ){0,3}(?:${GERMAN})$`,
  `^(?:${[ENGLISH_ALONE, SPANISH_ALONE, PORTUGUESE_ALONE, FRENCH_ALONE, RUSSIAN_ALONE, GERMAN_ALONE, CHINESE_ALONE].join('|')})$`,
  `^${SCOPE}(?:${CHINESE})(?!.*(?:${NOT_CHINESE})|\\.{3}$)`,
  `^(?!字幕|通知)(?:[^すべ全]{1,14}[をにへ])?(?:今すぐ|すぐに|再)?(?:${JAPANESE})(?:する|む|る)?$`,
  '^(?:.{1,14}を(?:停止|終了)(?:する)?|今すぐ更新)$',
  `^(?!모두 |전체 |자막|알림)(?:\\S+ ){0,2}(?:${KOREAN})(?:하기|하다)?$`,
].map((pattern) => new RegExp(pattern, 'iu'));

/**
 * It starts, stops, applies for or agrees to something for the person who presses it. In a list of links such a word often
 * only names a page.
 */
export const isActLabel = (label?: string): boolean =>
  Boolean(label) && ACTS.some((words) => words.test(normLabel(label)));
