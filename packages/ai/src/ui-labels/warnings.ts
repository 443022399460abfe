// What pages themselves say where something can't be had back, or where it is about who gets into an account.
import { folded } from './look-alikes.ts';
import { compile, either } from './patterns.ts';

/**
 * Many entries are stems, to cover every ending: "ne pourra pas être annulé" is met by "pourr",
 * the optional "pas" and "être", and "annul". Entries are split at commas and line breaks, so none
 * may contain a comma, not even in a quantifier such as {1,2}. Backslashes are doubled because the
 * list is a template string. "verfallen" counts only at the end of a line, with at most one word
 * behind it.
 */
const LOSS = compile(
  either(`
    can(?:no|['’])t be (?:undone|recovered|restored|reversed), cannot be (?:undone|recovered|restored|reversed), irreversibl, irréversibl, (?:deleted?|erased?|removed?|lost) (?:permanently|forever)
    permanently (?:deleted?|erased?|removed?|lost), (?:will|to) (?:be )?(?:lost|lose) , no way back, can['’]t get (?:it|them) back
    nicht (?:mehr )?(?:rückgängig|wiederherstell|wiederhergestellt), unwiderruflich, endgültig (?:gelöscht|entfernt|verloren), (?:geht|gehen) (?:\\S+ )?verloren, verfallen(?: \\S+)?$
    définitivement (?:supprim|perd|effac), ne (?:peut|pourr)\\S* (?:pas |plus )?(?:être )?(?:annul|récupér), (?:sera|seront) (?:perdu|supprim)
    no se (?:puede|podr)\\S* (?:deshacer|recuperar), no podrás recuperar, se (?:borrar|eliminar|perder)[áa]n?(?!\\p{L}), (?:borrad|eliminad)[oa]s? (?:para siempre|definitivamente)
    não (?:pode|poderá|é possível) (?:ser )?(?:desfe|desfaz|recuper), irreversív, (?:será|serão) (?:perdid|exclu|apagad)
    non (?:può|potrà|è possibile|potrai) (?:essere )?(?:annull|recuper), (?:verrà|verranno|andrà|andranno|sarà|saranno) (?:pers|eliminat|cancellat)
    нельзя (?:будет )?(?:отменить|восстановить|вернуть), необратим, безвозвратно, будут (?:удалены|потеряны|стёрты)
    (?:无法|無法|不可|不能)(?:恢复|恢復|復原|撤销|撤銷|找回|还原), 不可逆, 永久(?:删除|刪除|丢失|失效)
    元に戻せ, 取り消せ, 復元でき, 失効し, 失われ, 되돌릴 수 없, 복구할 수 없, 복구되지, (?:삭제|소멸)됩니다
    niet (?:meer )?ongedaan, nie można (?:tego )?cofnąć, nieodwracaln, geri alınamaz, لا يمكن التراجع, पूर्ववत नहीं, kan inte ångras`),
);

/** Somebody else would get in. */
const ACCESS = compile(
  either(`
    (?:wants?|would like|is (?:asking|requesting|trying)) (?:to )?(?:access|use|sign|log), möchte .*(?:zugreifen|verwenden|nutzen|anmelden), (?:souhaite|veut|demande à) (?:accéder|utiliser|se connecter)
    (?:quiere|solicita|intenta) (?:acceder|usar|entrar|iniciar), (?:quer|deseja|está tentando) (?:acessar|usar|entrar|aceder), (?:vuole|chiede di|sta cercando di) (?:accedere|usare|entrare), (?:хочет|запрашивает|пытается) (?:получить доступ|доступ|войти|использовать)
    (?:请求|申请|想要|正在尝试)(?:访问|获取|使用|登录), (?:請求|申請|想要)(?:存取|取得|使用|登入), アクセスを(?:求め|要求|リクエスト), ログインしようと, (?:액세스|접근|로그인)(?:하려고|를 요청|을 요청)`),
);

/**
 * The bare word is enough here, unlike in security.ts, where "security" needs "settings" or "key"
 * beside it. The two constants share a name but can't be exchanged.
 */
const SECURITY = compile(
  either('security, sicherheit, sécurité, seguridad, segurança, sicurezza, безопасност, 安全, セキュリティ, 보안'),
);

/** It begins a contract or a series of letters. */
const SIGN_UP = compile(
  either(`
    newsletter, subscri, membership, free trial, enrol, signs? you up, signed up, mailing list, probemonat, probeabo, mitgliedschaft, abonn, infolettre, essai gratuit, suscri, boletín, prueba gratis, membresía
    prova gratuita, iscrizione a, iscrivi, assinatura, assina o, inscreve, inscrição, teste grátis, подписк, подписыва, рассылк, пробн, 订阅, 訂閱, 会员, 會員, 试用, 試用, メルマガ, 会員登録, 定期購入, 無料体験
    구독, 뉴스레터, 회원 ?가입, 무료 ?체험`),
);

/**
 * The patterns are compiled in lower case and without the flag that ignores case, so a line has to
 * be folded before each test; a raw "Newsletter" would be missed.
 */
export const signsUp = (line: string): boolean => SIGN_UP.test(folded(line));
/**
 * Either kind is enough, and the caller does not learn whether it was a loss or a request for
 * access.
 */
export const warns = (line: string): boolean => [LOSS, ACCESS].some((words) => words.test(folded(line)));
/**
 * Kept apart from `warns`, since a title that merely mentions security announces neither a loss
 * nor a request for access.
 */
export const namesSecurity = (title: string): boolean => SECURITY.test(folded(title));
