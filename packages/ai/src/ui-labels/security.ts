/*
 * Recognises labels that deal with passwords, second factors, keys, granted access or the removal
 * of an account. The hard case is Chinese 授权, which can mean granting access or a software
 * licence. Licence phrases are therefore blanked out of the normalised label before SECURITY is
 * tested, and AUTHORISE checks the neighbours of the word once more.
 */
import { anywhere, every, normLabel } from './matching.ts';

/**
 * What makes a licence of 授权 when it follows. The inner lookaheads keep 书签, a bookmark, from being
 * read as 书, a document.
 */
const LICENCE = '(?:协议|協議|合同|合約|合约|书(?!签)|書(?![籤簽])|许可|許可|证书|證書|文件|檔案|条款|條款)';
/**
 * Words for importing, activating or being online or offline; 授权 directly behind one of them is a
 * licence. Both LICENCES and AUTHORISE build on this list, so a change affects the two alike.
 */
const BEFORE_LICENCE = '(?:导入|導入|激活|啟用|启用|离线|離線|在线|在線|線上)';
/**
 * In 授权协议 the whole phrase goes. In 离线授权 the lookbehind leaves 离线 standing and only 授权 goes.
 */
const LICENCES = anywhere(`授[权權](?:使用)?${LICENCE}
  (?<=${BEFORE_LICENCE})授[权權]
  授[权權]已?[过過]期`);

/**
 * 授权 as an act. 已授权 and 未授权 state a condition, and 授权码 or 授权记录 name a thing, so they are refused;
 * 撤销授权 still counts. 授权使用 counts too, but 授权使用协议 does not.
 */
const AUTHORISE = `(?<!已|未|软件|軟體|軟件|产品|產品|${BEFORE_LICENCE})授[权權](?!码|碼|管理|记录|記錄|信息|資訊|${LICENCE}|到期|已?[过過]期|期限|状态|狀態|方式|列表|范围|範圍|类型|類型|使用${LICENCE})`;

/**
 * Entries match anywhere, even inside words, which lets stems such as "двухфакторн" take any
 * ending. Where that reaches too far an entry carries its own guard: "keys?(?![a-z])" refuses
 * "access keyboard", and "авторизовать(?!ся)" refuses the reflexive verb for logging in. A bare
 * "password" is not enough; it takes a verb, as in "reset your password".
 */
const SECURITY = anywhere(`${AUTHORISE}
  (?:修改|更改|重设|重置|设置|找回)密码, 两步验证, 两步骤验证, 双重验证, 双重认证, 双因素, 安全设置, 账号安全, 帐号安全, 账户安全, 帐户安全, 安全密钥, 通行密钥
  恢复码, 恢复代码, 备用码, 应用专用密码, 应用密码, 访问令牌, 允许访问, (?:删除|注销)(?:账号|帐号|账户|帐户)
  (?:修改|更改|重設|重置|設定|找回)密碼, 兩步(?:驟)?驗證, 雙重驗證, 雙因素, 安全性設定, 帳號安全, 帳戶安全, 安全金鑰, 通行密鑰, 復原碼, 備用碼
  應用程式密碼, 存取權杖, 允許存取, (?:刪除|註銷)帳[號戶]
  (?:change|reset|set|update|forgot)(?: your| my| a new| the)? password, (?:two|2)[- ](?:step|factor), 2fa, multi-?factor, security settings, account security
  (?:security|access|api|ssh|deploy) keys?(?![a-z]), passkeys?, (?:recovery|backup) codes?, app(?:lication)?[- ](?:specific )?passwords?, access tokens?
  authori[sz]e, (?:grant|allow) access, (?:delete|close|deactivate)(?: your| my| this| the)? account
  パスワード(?:を)?(?:変更|リセット|再設定), (?:二|2)段階認証, 二要素認証, セキュリティ設定, セキュリティキー, パスキー, リカバリーコード, 復旧コード, バックアップコード
  アプリパスワード, アクセストークン, アクセスを許可, アカウント(?:を)?削除
  비밀번호 (?:변경|재설정), 2단계 인증, 이중 인증, 보안 설정, 보안 키, 패스키, 복구 코드, 백업 코드, 앱 비밀번호, 액세스 토큰, 액세스 허용, 계정 삭제, 회원 탈퇴
  (?:cambiar|restablecer) (?:la |mi |tu )?contraseña, (?:verificación|autenticación) (?:en|de) dos (?:pasos|factores), (?:configuración|ajustes) de seguridad
  claves? de (?:seguridad|acceso), códigos? de (?:recuperación|respaldo), contraseñas? de aplicación, tokens? de acceso, autorizar, (?:permitir|conceder) (?:el )?acceso
  (?:eliminar|borrar) (?:la |mi |tu )?cuenta
  (?:changer|modifier|réinitialiser) (?:le |mon |votre )?mot de passe, double authentification, (?:validation|vérification) en deux étapes, paramètres de sécurité
  clés? (?:de sécurité|d['’]accès), codes? de (?:récupération|secours), mots? de passe d['’]application, jetons? d['’]accès, autoriser, supprimer (?:le |mon |votre )?compte
  (?:сменить|изменить|сбросить) пароль, двухфакторн, двухэтапн, настройки безопасности, ключ(?:и)? (?:безопасности|доступа), (?:резервные|резервный) код
  код(?:ы)? восстановления, пароль приложения, токен(?:ы)? доступа, авторизовать(?!ся), (?:разрешить|предоставить) доступ, удалить (?:аккаунт|учетную запись|учётную запись)
  passwort (?:ändern|zurücksetzen), zwei-faktor, (?:zweistufig|bestätigung in zwei schritten), sicherheitseinstellungen, sicherheitsschlüssel, zugangsschlüssel
  (?:wiederherstellungs|backup-)codes?, app-passw[oö]rt, zugriffstoken, autorisieren, zugriff (?:erlauben|gewähren), konto löschen
  (?:alterar|redefinir|mudar) (?:a |minha )?senha, (?:verificação|autenticação) (?:em|de) (?:duas etapas|dois fatores), configurações de segurança
  chaves? de (?:segurança|acesso), códigos? de (?:recuperação|backup), senhas? de app, (?:permitir|conceder) (?:o )?acesso, excluir (?:a |minha )?conta`);

/** Whether this label changes who may get in: passwords, keys, access for others, the account itself. */
export const isSecurityLabel = (label: string | undefined): boolean =>
  SECURITY.test(normLabel(label).replace(every(LICENCES), ' '));
