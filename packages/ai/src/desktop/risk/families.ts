/*
 * Recognises kinds of program, such as terminals, code editors, browsers and chat programs, from a
 * name and an optional bundle id. The family helper turns a name pattern and a bundle pattern into
 * one predicate, and a hit on either is enough. It also tries the bundle pattern on the name, so
 * an id passed as the name is still found. The kinds overlap: Mail is a mail program, a chat
 * program and one where Delete throws away.
 */
import { anywhere, either, exactly } from '../../ui-labels/index.ts';

/**
 * Trims and drops one closing .app or .exe in any case, so "Code.app" is compared as "Code". A
 * missing name becomes an empty string.
 */
const bare = (name = '') => name.trim().replace(/\.(?:app|exe)$/i, '');

/** Whether a program's name or its bundle id is one of these. */
const family =
  (names: RegExp, bundles: RegExp) =>
  (name?: string, bundle = ''): boolean =>
    names.test(bare(name)) || bundles.test(bare(name)) || bundles.test(bundle.trim());

/**
 * Shared by isJetbrainsApp and isIdeApp, so a name added here reaches both. The optional tails let
 * "pycharm64" and "PyCharm Community Edition" match the same entry.
 */
const JETBRAINS = either(`
  intellij idea.*, idea, idea64
  (?:pycharm|webstorm|goland|clion|rider|rubymine|phpstorm|datagrip|rustrover)(?:64)?(?: .*)?`);

/**
 * Backslashes are doubled because these are plain template strings: a single one would be lost
 * before the pattern is built, and \d would become the letter d. The ubuntu entry takes a version
 * and a suffix: in "Ubuntu 22.04 LTS" the space, "22.04" and " LTS" fill its optional parts. The
 * bundle id alone also decides, whatever the program calls itself.
 */
export const isTerminalApp = family(
  exactly(
    either(`
      terminal, 终端, 終端機, ターミナル, 터미널, терминал, iterm, iterm2, warp, ghostty, kitty, alacritty, wezterm, wezterm-gui
      hyper, tabby, termius, rio, wave, securecrt, xshell, royal tsx, windows terminal, windowsterminal, windows terminal preview
      wt, openconsole, (?:windows )?powershell(?: .*)?, pwsh(?: .*)?, cmd, command prompt, 命令提示符, 命令提示字元
      コマンド ?プロンプト, 명령 ?프롬프트, eingabeaufforderung, invite de commandes, s[íi]mbolo del sistema, prompt de comando
      командная строка, conhost, console window host, putty, mobaxterm, git bash, mintty, conemu, conemu64, cmder
      ubuntu(?:[ -]?\\d[\\d.]*(?: lts)?)?, wsl, bash, zsh, fish, debian, kali, opensuse(?:-.*)?, sles-.*, arch, fedoraremix
      almalinux-.*, oraclelinux_.*, pengwin, alpine, windows subsystem for linux`),
  ),
  exactly(
    either(`
      com\\.apple\\.terminal, com\\.googlecode\\.iterm2, dev\\.warp\\..*, com\\.mitchellh\\.ghostty, net\\.kovidgoyal\\.kitty
      (?:org|io)\\.alacritty, com\\.github\\.wez\\.wezterm, co\\.zeit\\.hyper, org\\.tabby, com\\.termius(?:-dmg)?\\.mac
      com\\.raphamorim\\.rio, dev\\.commandline\\.waveterm`),
  ),
);

/**
 * Holds program names and bundle ids together, because isJetbrainsApp uses it for both of its
 * patterns.
 */
const ANDROID = 'android studio|studio64|com\\.google\\.android\\.studio|com\\.jetbrains\\..*';
export const isJetbrainsApp = family(exactly(`${JETBRAINS}|${ANDROID}`), exactly(ANDROID));

/**
 * Script editors, Automator and Shortcuts belong here as well as code editors, and the tests
 * expect Cmd+R in Script Editor to be judged risky and a terminal matter. The com.jetbrains entry
 * takes any id with that prefix, so such a program is found even when its name is not listed.
 */
export const isIdeApp = family(
  exactly(
    either(
      JETBRAINS,
      `
      code, code - insiders, visual studio code, codium, vscodium, cursor, windsurf, kiro, trae, positron, antigravity, zed, fleet
      nova, android studio.*, studio64, eclipse, visual studio(?: \\d.*)?, devenv, xcode, xcode-beta, sublime text(?: \\d+)?
      sublime_text, pulsar, atom, bbedit, textmate, qt ?creator, (?:apache )?netbeans(?: ide)?(?: \\d.*)?, netbeans64, code::blocks
      codeblocks, arduino, arduino ide, rstudio, spyder(?: ?\\d.*)?, thonny, idle3?(?: .*)?, matlab(?:_.*)?, emacs(?:[ -].*)?, runemacs
      macvim, vim, gvim, neovide, godot(?: engine)?, godot_v.*, script editor, 脚本编辑器, 工序指令編寫程式, 程式碼編寫程式
      スクリプトエディタ, 스크립트 편집기, editor de scripts, éditeur de script, редактор скриптов, skripteditor, automator
      自动操作, shortcuts, 快捷指令, 捷徑, ショートカット, 단축어, atajos, raccourcis, быстрые команды, команды, kurzbefehle, atalhos`,
    ),
  ),
  exactly(
    either(`
      com\\.microsoft\\.VSCode(?:Insiders)?, com\\.todesktop\\.230313mzl4w4u92, com\\.vscodium, dev\\.zed\\.Zed.*, com\\.jetbrains\\..*
      com\\.google\\.android\\.studio, com\\.panic\\.Nova, com\\.apple\\.dt\\.Xcode, com\\.apple\\.ScriptEditor2
      com\\.apple\\.Automator, com\\.apple\\.shortcuts`),
  ),
);

export const isXcode = family(exactly('xcode|xcode-beta'), exactly('com\\.apple\\.dt\\.xcode'));

/**
 * The ids allow for release channels: "com.google.Chrome.canary" matches through the optional
 * dotted tail, while the \w* after opera and firefox takes suffixes that follow without a dot.
 */
export const isBrowserApp = family(
  exactly(
    either(`
      google chrome(?: (?:beta|dev|canary))?, chrome, chromium, microsoft edge(?: (?:beta|dev|canary))?, msedge, brave, brave browser
      arc, opera, opera gx, vivaldi, firefox(?: (?:developer edition|nightly))?, safari, safari technology preview`),
  ),
  exactly(
    either(`
      com\\.google\\.chrome(?:\\..*)?, org\\.chromium\\.chromium, com\\.microsoft\\.edgemac(?:\\..*)?, com\\.brave\\.browser(?:\\..*)?
      company\\.thebrowser\\.browser, com\\.operasoftware\\.opera\\w*, com\\.vivaldi\\.vivaldi, org\\.mozilla\\.firefox\\w*
      com\\.apple\\.safari, com\\.apple\\.safaritechnologypreview`),
  ),
);

/**
 * Kept apart as fragments because the chat, mail and trash checks each build on them.
 */
const MAIL = either('邮件, 郵件, mail, メール, 메일, почта');
const MESSAGES = either('信息, 訊息, messages, メッセージ, 메시지, mensajes, сообщения, nachrichten, mensagens');

/**
 * Short names that are also common words or parts of words, such as "line", "tim" and "wire", must
 * be the whole name. Distinctive ones may stand anywhere, which is how "Microsoft Outlook" is
 * found.
 */
const isChatName = family(
  exactly(
    `${MAIL}|${MESSAGES}|${either(`
      微信, wechat, weixin, 企业微信, 企業微信, wecom, 短信, 簡訊, 飞书, 飛書, lark, feishu, 钉钉, 釘釘, dingtalk, qq, tim, line
      signal, skype, kakaotalk, 카카오톡, element, spark, airmail, thunderbird, wire, viber`)}`,
  ),
  anywhere(
    either(`
      outlook, slack, telegram, discord, whatsapp, teams, messenger, mattermost, zoom, webex, threema, chatwork, zulip, rocket\\.?chat
      xinwechat, mobilesms, \\bcom\\.apple\\.mail\\b, com\\.tencent\\.qq, kakaotalk, thunderbird, airmail`),
  ),
);
/**
 * Tested on the bundle id alone, unlike the patterns given to family. A fragment such as "lark"
 * would otherwise also hit a program merely named "Skylark".
 */
const CHAT_BUNDLES = anywhere(
  either(`
    naver\\.line, com\\.kakao\\., whispersystems\\.signal, com\\.skype\\., smartemail, lark, feishu, dingtalk, wework, im\\.riot\\.
    im\\.element, viber, com\\.wire\\., com\\.apple\\.ichat`),
);

/** Return sends there. */
export const isChatApp = (name?: string, bundle = ''): boolean => isChatName(name, bundle) || CHAT_BUNDLES.test(bundle);

/**
 * Outlook and Airmail count as chat programs but not here, so appSendChord has to look for Outlook
 * by itself.
 */
export const isMailApp = family(exactly(MAIL), exactly('com\\.apple\\.mail'));

/** Delete throws the selected thing away there. */
export const isTrashOnDeleteApp = family(
  exactly(
    `${MAIL}|${MESSAGES}|${either(`
      照片, photos, 写真, 사진, fotos, фото, 备忘录, 備忘錄, notes, メモ, 메모, notas, заметки, notizen
      提醒事项, 提醒事項, reminders, リマインダー, 미리 알림, recordatorios, rappels, напоминания, erinnerungen, lembretes
      日历, 行事曆, calendar, カレンダー, 캘린더, calendario, calendrier, календарь, kalender, calendário
      通讯录, 聯絡人, contacts, 連絡先, 연락처, contactos, контакты, kontakte, contatos
      explorer, file explorer, windows explorer, 文件资源管理器, 资源管理器, 檔案總管, エクスプローラー, 파일 탐색기
      explorador de archivos, explorateur de fichiers, проводник, datei-explorer, explorador de arquivos
      explorador de ficheiros`)}`,
  ),
  exactly('com\\.apple\\.(?:mail|photos|notes|mobilesms|reminders|ical|addressbook)'),
);
