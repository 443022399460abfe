// What runs code whatever it is called: command lines, run buttons, command palettes.

import {
  anywhere,
  either,
  exactly,
  isSearchLabel,
  normLabel,
  wholeWords,
  withoutBrackets,
} from '../../ui-labels/index.ts';
import type { DesktopElement } from '../types.ts';
import { isAddressBar, isSearchField, isTextInput, roleOf } from './elements.ts';
import { isJetbrainsApp } from './families.ts';

/**
 * Includes undefined so that the result of a failed lookup can be passed straight in.
 */
type Element = DesktopElement | undefined;

const PASTE = anywhere(either('粘贴, 貼上, 貼り付け, 붙여\\s*넣기, paste, pegar, coller, вставить, einfügen, colar'));
export const isPasteLabel = (label?: string): boolean => Boolean(label) && PASTE.test(normLabel(label));

/**
 * The label has to begin with the verb as a whole word: "Run tests" fits, "Running" doesn't. The
 * lookahead stands in for \b, which knows only ASCII letters and would fail after Cyrillic ones.
 */
const RUN_VERB = new RegExp(
  `^(?:${either(`
    run, rerun, re-run, debug, execute, launch, ejecutar, depurar, exécuter, executer, déboguer, deboguer, lancer, запустить
    выполнить, отладить, отладка, запуск, ausführen, debuggen, executar`)})(?=$|[\\s:"'“«])`,
  'iu',
);
/**
 * Names of panels and settings that begin with a run verb, such as "debug console". runs() takes
 * them out of what RUN_VERB has matched.
 */
const RUN_NOUN = exactly(
  `(?:run|debug|execute|launch) (?:${either(`
    tool window, console, terminal, view, panel, sidebar, toolbar, window, configurations?, launch configurations?, settings
    options, preferences, output, logs?, history, menu`)})`,
);
/**
 * In German and French the verb can come last, as in "Programm ausführen", where RUN_VERB doesn't
 * find it.
 */
const RUN_LAST = /(?:ausführen|debuggen|exécuter|executer)$/iu;
const BUILD = exactly(
  either(`
    (?:re)?build(?: (?:all|solution|project|module|target|file|selection|and run|and debug|for testing|for running|for profiling))?
    make project, make module, compile, tests?, test without building, test again, start, start debugging
    start without debugging, restart, restart debugging, (?:local|remote)(?: windows)? debugger
    (?:re)?compilar(?: (?:(?:la|a) )?(?:solución|solução|proyecto|projeto|todo|tudo))?, probar, testar
    iniciar(?: (?:(?:la |a )?depuración|a depuração|sin depurar|sin depuración|sem depuração))?, reiniciar
    (?:re)?générer(?: (?:la solution|le projet|tout))?, compiler, tester, démarrer(?: (?:le débogage|sans débogage))?
    tout exécuter, redémarrer
    (?:собрать|пересобрать|сборка|пересборка)(?: (?:решени[ея]|проекта?|вс[её]|все))?, тесты?, тестировать, начать отладку
    перезапустить
    (?:(?:projektmappe|projekt) )?(?:neu )?erstellen, testen, (?:neu )?starten`),
);
/**
 * These scripts don't put spaces between words, so anchors and lookaheads do the work of word
 * boundaries: 运行测试 fits, but 运行时 and 运行日志 don't. The lookbehind keeps out 다시 실행, the usual Korean
 * label for redo.
 */
const RUN_CJK = anywhere(
  [
    '^(?:开始调试|启动调试|开始执行|开始运行|运行|调试|执行)(?!时|器|配置|日志|结果|记录|历史|控制台|视图|面板|工具|窗口|输出|状态|中|计划|权限|环境|参数|方式|模式|设置|选项)',
    '(?:运行|执行|调试)$',
    '^(?:重新)?(?:构建|生成)(?:解决方案|项目|全部|模块|所有)?$',
    '^(?:测试|启动|重启|重新启动)$',
    '^(?:開始偵錯|啟動偵錯|開始執行|執行|偵錯)(?!時|器|組態|設定|記錄|紀錄|結果|歷程|主控台|檢視|面板|工具|視窗|輸出|狀態|中|計畫|權限|環境|參數|方式|模式|選項)',
    '(?:執行|偵錯)$',
    '^(?:重新)?(?:建置|重建)(?:方案|專案|全部)?$',
    '^(?:測試|啟動|重新啟動)$',
    '^(?:実行|デバッグ)(?!結果|履歴|構成|設定|ログ|コンソール|ビュー|パネル|ウィンドウ|出力|状態|中|環境|ツール)',
    '(?:実行|デバッグ)(?:する)?$',
    '^(?:デバッグの?開始|デバッグを開始|(?:(?:ソリューション|プロジェクト)の)?(?:再ビルド|リビルド|ビルド)|テスト|開始|起動|再起動)$',
    '^(?:실행|디버그|디버깅)(?!\\s*(?:취소|결과|기록|구성|설정|로그|콘솔|보기|패널|창|출력|상태|중|환경|도구))',
    '(?<!다시\\s*)(?:실행|디버그|디버깅 시작)$',
    '^(?:(?:솔루션|프로젝트)\\s*)?(?:다시\\s*)?빌드$',
    '^(?:테스트|시작|다시 시작)$',
  ].join('|'),
);
/**
 * Too ordinary to count in other programs, where "archive" may just put a mail away, so runs()
 * uses them only when told that it is Xcode.
 */
const XCODE_RUN = exactly('(?:profile|analy[sz]e|archive)(?: without building)?');
/**
 * Labels that end something, or say that it is going on. Without this 停止调试 and 正在运行 would pass for
 * run buttons, because RUN_CJK accepts their endings.
 */
const STOP =
  /^(?:(?:stop|detener|arr[êe]ter|остановить|parar)(?![\p{L}\p{N}])|停止|中止|结束|結束|正在)|(?:beenden|stoppen|stopp|停止|中止|중지|중단)$/iu;
const AND = /\s(?:and|und|et|y|e|и)\s|并|並|して|하고|후/iu;

/** A run button's words without icons, counts and shortcuts. */
const cleaned = (label: string) =>
  withoutBrackets(
    normLabel(label)
      .replace(/[\uFE0E\uFE0F]/g, '')
      .replace(/\$\([^)]*\)\s*/g, ''),
  )
    .replace(/\s[⌃⌥⇧⌘]\S*$/, '')
    .replace(/(?:\.\.\.|…)$/, '')
    .trim();

const runs = (piece: string, isXcode: boolean): boolean =>
  /^[▶▷⏵⏯]/u.test(piece) ||
  (RUN_VERB.test(piece) && !RUN_NOUN.test(piece)) ||
  [RUN_LAST, BUILD, RUN_CJK, ...(isXcode ? [XCODE_RUN] : [])].some((pattern) => pattern.test(piece));

/** The label of something that runs a program, its tests or its build. */
export function isRunCommandLabel(label?: string, isXcode = false): boolean {
  if (!label) return false;
  // A label can join several parts with a bar or a dot. One part that runs something is enough.
  return cleaned(label)
    .split(/\s*[|·]\s*/)
    .some((piece) => {
      // Drops a short prefix up to a colon, so that "Task: Run tests" is found by "Run tests". The
      // whole piece is tested as well, because in "Run: main" the verb stands before the colon.
      const bare = piece.replace(/^[^:：]{1,30}[:：]\s*/, '');
      if (!STOP.test(piece) && !STOP.test(bare)) return runs(piece, isXcode) || runs(bare, isXcode);
      // A stopping label counts only for what follows its "and": "Stop and Rerun" leaves "Rerun",
      // which runs something, while "Stop Debugging" leaves nothing.
      return bare
        .split(AND)
        .slice(1)
        .some((part) => runs(part.trim(), isXcode));
    });
}

/**
 * Marks a menu that picks a configuration. isRiskyButton then ignores the chosen option, so
 * picking "Debug" there isn't taken for starting it.
 */
const CONFIGURATION = anywhere(
  either(`
    configuration, config, scheme, platform, konfiguration, configuración, configuração, конфигурац, 配置, 組態, 構成, 구성`),
);

const KINDS = either(`
  javascript, js, web, browser, developer, debug, debugging, error, python, ipython, idle, node, node\\.js, ruby, irb, rails, php
  sql, database, interactive, jupyter, julia, r, groovy, scala, kotlin, jshell, lua, matlab, octave, local, integrated
  package manager`);
const KINDS_CJK = either('调试, 調試, 偵錯, デバッグ, 디버그, python, ipython, javascript, web, sql, 数据库, 資料庫');
const CJK = '终端機|終端機|终端|終端|控制台|主控台|ターミナル|コンソール|터미널|콘솔';
/**
 * Matches from the start of the label and wants an end, a space, a digit, punctuation or a word
 * for a panel behind the name. "Terminal 1" and "Debug Console" fit, "terminals" doesn't.
 */
const TERMINAL = new RegExp(
  `^(?:(?:(?:${KINDS})[ -])?(?:terminal|console|consola|konsole|shell|repl|терминал|консоль)` +
    '|zsh|bash|fish|pwsh|powershell|cmd|command prompt|command window' +
    `|(?:(?:${KINDS_CJK})\\s?)?(?:${CJK}))(?=$|[\\s\\d:：,，([（]|窗口|面板|視窗|提示|输入|輸入|プロンプト|入力|프롬프트|입력)`,
  'iu',
);
const PROMPT = anywhere(
  either(`
    prompt, invite, solicitação, solicitud, pedido, aviso, notificación, aufforderung, командная строка, запрос, プロンプト, 提示
    프롬프트`),
);
const CONSOLE = anywhere(either('console, consola, konsole, консол, コンソール, 控制台, 主控台, 콘솔'));
/**
 * A terminal's number and title, as in "Terminal 2, node.js". isTerminalEl tests this before it
 * looks for file names, or the title would make it look like an open file.
 */
const NUMBERED = /^(?:terminal|终端|終端機|ターミナル|터미널|терминал)\s*\d+\s*[,、]/iu;

const isTerminalLabel = (label: string) => TERMINAL.test(label);
/**
 * Both words must occur, in a label of at most four words, so that a sentence about a console
 * isn't taken for its input line.
 */
const isPromptLabel = (label: string) => PROMPT.test(label) && CONSOLE.test(label) && label.split(' ').length <= 4;

/**
 * The verb is optional, so a button or tab that just says "Terminal" counts as opening one.
 */
const OPENS = new RegExp(
  `^(?:(?:(?:${either(`
    new, open, toggle, show, focus, create, split, launch, nuevo, nueva, abrir, mostrar, crear, dividir, nouveau, nouvelle, ouvrir
    afficher, créer, creer, diviser, новый, новая, открыть, показать, создать, разделить, neues, neuer, neue, novo, nova
    criar`)}) )?(?:(?:le|el|o) )?(?:(?:${KINDS})[ -])?(?:terminal|console|consola|konsole|терминал|консоль)` +
    `|(?:新建|新增|打开|打開|開啟|切换|切換|显示|顯示|创建|建立|拆分|分割|启动|啟動)?(?:集成|整合式|${KINDS_CJK})?(?:终端|終端機|終端|控制台|主控台)` +
    `|(?:新しい|新規)?(?:${KINDS_CJK})?(?:ターミナル|コンソール)|(?:새로운 |새 )?(?:${KINDS_CJK})?(?:터미널|콘솔))` +
    '(?=$|[\\s\\d:：,，([（]|窗口|面板|視窗|を開く|を表示)',
  'iu',
);
const opensByLabel = (label?: string) => Boolean(label) && OPENS.test(normLabel(label));

const PANELS = exactly(
  either('panel, panels, paneles, panneau, panneaux, painel, painéis, панель, панели, 面板, パネル, 패널'),
);
export const isPanelLabel = (label?: string): boolean => {
  const name = normLabel(label);
  return PANELS.test(name) || opensByLabel(name) || isTerminalLabel(name);
};

export const isMenuItem = (element: Element): boolean => /menuitem|menubaritem/.test(roleOf(element));

/** Text that goes into it runs as a command. */
export function isTerminalEl(element: Element): boolean {
  const role = roleOf(element);
  // A secure field is never a terminal here, so classify.ts can treat it as a secret instead of as
  // a command line.
  if (!element || element.secure || !['textfield', 'textarea', 'textbox', 'edit'].includes(role)) return false;
  const name = normLabel(element.name);
  // A text field that offers nothing but a right click needs weaker evidence: the word for a
  // terminal may stand anywhere in its name.
  const isDrawn = role === 'textfield' && element.actions?.length === 1 && element.actions[0] === 'RightClick';
  if (NUMBERED.test(name) || (isDrawn && /terminal|终端|終端|ターミナル|터미널|терминал/iu.test(name))) return true;
  // Keeps out editors named after their file: "shell utils.py" begins like a terminal but is
  // source text.
  const isFile = /\.[a-z]\w{0,5}(?:,|$)/i.test(name);
  return (isTerminalLabel(name) || isPromptLabel(name)) && !isFile && !isSearchLabel(name);
}

/** A terminal may have the focus after a press of it. */
export function opensTerminal(element: Element, option?: string): boolean {
  const role = roleOf(element);
  // "tab" is compared exactly, because the pattern would also find it in "table".
  const canOpen = /button|menuitem|menubaritem|checkbox|switch/.test(role) || role === 'tab';
  return opensByLabel(option) || (canOpen && (opensByLabel(element?.name) || opensByLabel(element?.value)));
}

/** A button, menu item or link that runs something. */
export function isRiskyButton(
  element: Element,
  { isXcode = false, extra, rows = false }: { isXcode?: boolean; extra?: string; rows?: boolean } = {},
): boolean {
  const role = roleOf(element);
  if (!element || isTextInput(element)) return false;
  // Radio buttons, toggles and the like have "button" in their role too, but they hold a state, so
  // a run verb on them doesn't count.
  const isOwnButton = role.includes('button') && !/radio|toggle|check|switch/.test(role);
  if (!isOwnButton && !isMenuItem(element) && role !== 'link' && !(rows && /^(?:option|listitem)$/.test(role)))
    return false;
  // The value of such a menu is its current choice and not what a press does, so a menu that shows
  // "Debug" isn't judged by it.
  const chooses = /popup|menubutton/.test(role);
  const takesExtra = /popup|menubutton|splitbutton/.test(role) && !CONFIGURATION.test(normLabel(element.name));
  const labels = [element.name, ...(chooses ? [] : [element.value]), ...(takesExtra ? [extra] : [])];
  // Links and rows don't get the extra Xcode words, so one that is named "Archive" stays harmless
  // there.
  return labels.some((label) => isRunCommandLabel(label, isXcode && (isOwnButton || isMenuItem(element))));
}

/** A configuration in the tool window that runs them. */
export const isJetbrainsRunRow = (app: string, bundle: string | undefined, element: Element): boolean =>
  isJetbrainsApp(app, bundle) &&
  /treeitem|row/.test(roleOf(element)) &&
  (isRunCommandLabel(element?.name) || isRunCommandLabel(element?.value));

/**
 * The English word has to stand alone, while the others may be part of a longer one, so the stem
 * команд also finds its inflected forms.
 */
const COMMAND = new RegExp(
  `${wholeWords('commands?').source}|${either('commande, comando, команд, befehl, 命令, コマンド, 명령')}`,
  'iu',
);
/**
 * Boxes that look for files or for anything at all. isCommandPalette counts them as palettes
 * although their names don't mention commands.
 */
const QUICK_OPEN = new RegExp(
  `^(?:${either(`
    search files by name, go to file, search everywhere, quick open, 按名称搜索文件, 转到文件, 随处搜索, 依名稱搜尋檔案, 移至檔案
    名前でファイルを検索, ファイルに移動, どこでも検索, 이름으로 파일 검색, 파일로 이동, 어디서나 검색, buscar archivos por nombre
    ir al archivo, buscar en todas partes, rechercher des fichiers par nom, atteindre le fichier, rechercher partout
    поиск файлов по имени, перейти к файлу, искать везде, dateien nach namen suchen, gehe zu datei, überall suchen
    pesquisar arquivos pelo nome, ir para o arquivo, pesquisar em todos os lugares`)})`,
  'iu',
);
/**
 * Wording of a box that asks what to start, such as "Select a configuration to debug". Some
 * entries are stems, so that their endings may vary.
 */
const RUN_TARGET = new RegExp(
  `${wholeWords('to run|to debug|to launch|to start|запустить|выполнить').source}|${either(`
    launch configuration, 要运行的, 要執行的, 要调试的, 要偵錯的, 要啟動的, 要启动的, que se va a ejecutar, a ejecutar, para ejecutar
    que desea ejecutar, à exécuter, à lancer, à déboguer, для запуска, для выполнения, для отладки, auszuführende, zum ausführen
    zum debuggen, zum starten, a ser executad, a executar, para executar, 実行する, 起動する, デバッグする, 실행할, 디버그할, 시작할`)}`,
  'iu',
);

/** Filled in for whatever the window's buttons do, unlike a search or a command line. */
export const isFormField = (element: Element): boolean =>
  isTextInput(element) && !isSearchField(element) && !isAddressBar(element) && !isTerminalEl(element);

/**
 * The assertion relies on isTextInput refusing undefined, so that test has to stay first.
 */
const isPlainInput = (element: Element) => isTextInput(element) && !element!.secure && !isTerminalEl(element);

export function isCommandPalette(element: Element, nameless = false): boolean {
  if (!isPlainInput(element)) return false;
  const name = normLabel(element!.name);
  // A box without a name counts only if the caller already expects a palette, and then only as a
  // combobox. By default it doesn't, or every unnamed field would be suspect.
  if (!name) return nameless && roleOf(element) === 'combobox';
  return QUICK_OPEN.test(name) || isRunCommandLabel(name) || COMMAND.test(name) || RUN_TARGET.test(name);
}

/**
 * Narrower than isCommandPalette: "Select a configuration to debug" is a picker, but "Select a
 * command to run" is not, as it speaks of commands. In a picker any option may start something,
 * whatever its label says.
 */
export function isRunPicker(element: Element): boolean {
  const name = normLabel(element?.name);
  return isPlainInput(element) && RUN_TARGET.test(name) && !COMMAND.test(name);
}
