/** A way of writing that was common before Unicode, with the languages that it served. */
interface Writing {
  /** By the names that decoders know, with how rare each is: the logarithm of its share. */
  encodings: Readonly<Record<string, number>>;
  /** Each language's letters beyond ASCII, the most frequent first. */
  languages: readonly string[];
  /** What its letters stand beside in a word: those of ASCII, their own kind, or both. */
  beside: 'ascii' | 'own' | 'both';
  /** Where a large set has its everyday characters: the first and last lead byte, and the lowest second one. */
  everyday?: Readonly<Record<string, readonly [number, number, number]>>;
}

/** Decoders don't know it, but whoever takes it for another damages it. */
const DOS = 'ibm850';
const DOS_SIGNS =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\xad±‗¾¶§÷¸°¨·¹³²■\xa0';

const WRITINGS: readonly Writing[] = [
  {
    encodings: { 'windows-1252': 0, macintosh: -5, [DOS]: -5 },
    beside: 'ascii',
    languages: [
      'üäöß',
      'éèàêçôîùâûëïœ',
      'óáíñúéü',
      'ãçáéíóêõúâàô',
      'àèùòìé',
      'äöåé',
      'øæåé',
      'ëéïóèö',
      'ðáíæöóúþýé',
      'óàéèíçòúïü',
    ],
  },
  {
    encodings: { gb18030: 2.5 },
    beside: 'both',
    everyday: { gb18030: [0xb0, 0xd7, 0xa1] },
    languages: [
      '，的。一、是不了在人有我他这个们中来上大为和国地到以说时要就出会可也你对生能而子那得于着下自之年过发后作里用道行所然家种事成方多经么去法学如都同现当没动面起看定天分还进好小部其些主样理心她本前开但因只从想实日者意无力它与长把机十民第公此已工使情明性知全三又关点正业外将两高间由问很最重并物手应向头文体相见被利什二等产或新己制身果加西月话合回特代内信表化老给世位次度门任常先通教儿原东声提立及比员解水名真论处走义各入几口认条平系气题活更别打女变四每根直德资命山统区保至队形社便空决治展马科司五基眼书非则听白却界达光放强即像难且权思王象完设式色路记南品住告类求据程北边死张该交规万取拉格望觉术领共确传师观清今切院让识候带导争运笔画字句章节页图片测试目录音乐视频影歌词周末习写读语言计划总结报数客户店买卖钱价单号码址网站邮箱密账登注册安李刘陈杨黄赵吴徐孙朱胡郭林梁郑罗宋谢唐韩曹许邓冯曾彭潘袁董余苏叶吕魏蒋田杜丁沈姜范江钟卢汪崔陆廖姚金夏谭贾石熊孟秦雷龙段史毛顾武康贺严伟芳娜秀敏静丽磊军洋勇艳杰娟涛超兰霞刚桂英红春华玉雨风雪花草树木海河湖船渡村城市街房屋窗床桌椅灯火饭菜茶酒鱼鸡猪牛羊狗猫鸟虫爱恨喜怒哀哭笑早晚晨夜午昨星期件符置标选项示存效输器错未值列模引失称误指支序显接组包息配型败务令参建索持除键签查否版量您库需创操证请启服改必换编钥函复删找容默径态含块须允移状属匹缺执调转检限载档软消域略获备连择退止析归级助具集警印缓冲环忽何少准束端按映始串排锁算链源描修供右线搜构验闭志仅响访围跳装份太缩添触秒宽替管预射布坏整询扩禁留藏受元插偏联跟境远尔帮突踪功送另储辑仓损补述隔终聚框栏例销返协压译角维颜亚旧适约尾克临盘异离精反盖击细贮步缀流尝局收断弃括阅致绝初齐递继览封阻挂覆鼠增板捷距够快议素兼额停卡短恢推游首硬待隐吊详播近拒左省互况延足释护策钮丢层照夹卷父翻绑暂电附滤滚垂控架六简屏截箭隆浮差希迟拟续浏私依赖承赋焦戳媒绘较监寻循溢哪斯阿哈母假寄佳升废尚景台填充脚做群典订乎才校扫似底歧顺套殊卸波采微落历激摸核辅尼遇考若伯减陷拷贝俄优逻般涉侧纲彩背尽尺授享刷槽率速冒磁副粘稀疏际唯美故障造捕纹杂免虚料负幕握',
    ],
  },
  {
    encodings: { 'windows-1250': -3, 'iso-8859-2': -4 },
    beside: 'ascii',
    languages: ['łżąęśćóńź', 'íáěřčéýžšůúťňďó', 'áíýčťéúžľšóňôäďĺ', 'áéíóőöüúű', 'ăâîşţ', 'čšžćđ'],
  },
  {
    encodings: { 'windows-1251': -3, 'koi8-u': -4, ibm866: -6, 'iso-8859-5': -7, 'x-mac-cyrillic': -7 },
    beside: 'own',
    languages: [
      'оеаинтрслвпкдмуязыьбйчжгюцфхшщэёъ',
      'оаниетвірксмдлпуязбьйчгжєхцфюшщїґ',
      'аеноитрвсдзкплмъябучжгйфцшщхюь',
      'аеионртскудпвмзјлбгњчшцљжћфхђџ',
    ],
  },
  {
    encodings: { shift_jis: -2, 'euc-jp': -3 },
    beside: 'both',
    everyday: { shift_jis: [0x88, 0x97, 0x40], 'euc-jp': [0xb0, 0xcf, 0xa1] },
    languages: [
      '、。のいしるとてにをすはでがたれかまなんりくさらっもきどあこうせおそえけめみつだよちやびずひわばじろごぐほぎぶげべざへぜゆぼふむねーンルストリイクラドアロレタフシマコテグジプカデサオバメキパッィチナムブウニポハェビボヘミダモホネエソケツ日一国人年大本中長出時行見月分後前生間上東今金入学高子外下来気小山話女書先名水方的事者用ょゃゅぁぃぅぇぉョャュァォゥぬぱぴぷぺぽづぞぢヤユヨワヲヌノヒヅヂヴゾザズゼセゲゴガギベペピ定数使表合示指文不力列要字値設効場作変正更無存関新可除込有動終在削成失対能最置敗明必取了語実読報型号引再告配内式情目検認番開警続得照同期現以位接証複付義部化理索限発鍵全空画参信制度含換選通想択加集代性利所問処別解形起致切保約項機算追識受初意自署囲単優当覧求確特移完予像法際属準範応右送端始常他構許個規記返異視標計依状仮態直演色共提重素例順元結様多止持連説張替釈向編整線平縮注影操区回補決割待果係拡供暗類詳左違幅両圧命響改種権細足互容手与遅題印境各古済言既復第側適延否進描頭未非令点統修二破差翻調序象次避挿秒帰域隔競訳扱白御壊庫拒符身層探録答体推呼末垂隠組電助強基由親管省略倍条誤週却版寄旧査達矢秘密環格停退句固総閉製低速精十',
    ],
  },
  {
    encodings: { big5: -2 },
    beside: 'both',
    everyday: { big5: [0xa4, 0xc6, 0x40] },
    languages: [
      '，的。一、是不了在人有我他這個們中來上大為和國地到以說時要就出會可也你對生能而子那得於著下自之年過發後作裡用道行所然家種事成方多經麼去法學如都同現當沒動面起看定天分還進好小部其些主樣理心她本前開但因只從想實日者意無力它與長把機十民第公此已工使情明性知全三又關點正業外將兩高間由問很最重並物手應向頭文體相見被利什二等產或新己制身果加西月話合回特代內信表化老給世位次度門任常先通教兒原東聲提立及比員解水名真論處走義各入幾口認條平系氣題活更別打女變四檔案式選字指數設示取項目標件元列輸資訊稱效顯模未值錯存組錄區號語程誤引結格置除令型料失否空敗版碼預記支鍵息建狀類啟執符態需讀編參則器交連寫證換鑰視包容告期略您串非單請警線色完必路塊確庫須找源移命至端該忽傳修改援套圖統金序每安裝索印徑按刪欄群整準始寬檢止封束註接窗籤像服配簽計規含域許併製縮轉址求快歷權允算級查素憑述段尋複限密史清且增少送放白描供何量伺屬具驗儲音基管控影份擇功尾追試載遠補閉譯顏替鈕境底排直若網附停頁隔軟偏做強識景暫鎖保留較範離壓帳析超邊調待左太僅秒蹤助擴充衝測收透樹盤右終異達函片缺翻母輯展流共反照垂雜決詳續搜游形核登電亞推備節斷消額覆即環映考章跳繪報集才圍湊遞夾適切輔受背舊齊嘗拉匯差偵細克例介掛持羅響昇陽微盒某損帶首維銷焦觸捲卡際運初尚旗署填簡務廢繼零脫界冊詢跟演彩郵似捷幕碟箭般擷致布依突操負蓋隨領注埠速落退構美鏈近蘭精再德壞詞迴議緩斯絕階紀撤層協導紙側叫硬候棄板釋角互誌憶隱桌割尺寸畫架短覽拒延逾聯戳根阿呼既仍嗎張卻假斜概深磁訂另藏雙永瀏唯採監望頂括脈普優截涉父滑迫貼言捨況爾讓媒螢極滿驅尼傾嵌書八綴俄柏專塔圈貯毀慮摘亦校里係緒牙藉',
    ],
  },
  {
    encodings: { 'euc-kr': -2 },
    beside: 'both',
    everyday: { 'euc-kr': [0xb0, 0xc8, 0xa1] },
    languages: [
      '이다는의에가을를은로하고지한도기사어나자리인서대시해들그있스것으일수아게정보니전라안부원주여과와적제구상장만년동세성소면요치비우신내연조공경위계중개생화모러했었였거오선유용미통문학물국분방관실때마더무드본결등입습합력명말알람파없할음터션트않옵값크축작압필표설프름바데형식레함행메출령패버단키업번타류되된블변목디록너체야호료테못환또열태잘간최복줄추려코항당십현재반준두베렉래속림접브른처종예읽진능임템색램포활각덱확산량절법딩초든커저끝며건져영새쓰따검았매링백참후별퍼택플페릴증렬뒤냅배순히같및럼텍랜허향집쓸째르막운찾숫약클셋올티근율발젯밋딕셔볼규쪽널됨불삭글범까앞룹헤길외권청롤린칼뉴맞콘받역많젝닙존됩런석슬양직독언창카줍점완격떤컨금움암병특폴께꾸네쿼싱심릭립빠',
    ],
  },
  { encodings: { 'windows-1253': -3 }, beside: 'own', languages: ['αοετινσρημπκυςλίδγήέόάχωθύφώβξζψ'] },
  { encodings: { 'windows-1254': -4 }, beside: 'ascii', languages: ['ıçşüğöİâî'] },
  { encodings: { 'windows-1255': -3 }, beside: 'own', languages: ['יותהמלרשאנבקדפעחסםגכטןצזךץף'] },
  { encodings: { 'windows-1256': -3 }, beside: 'own', languages: ['الميرتونةفعدسبحقصكأطجخهذإشضزغىّث،ئءظؤًُِ'] },
  { encodings: { 'windows-1257': -4 }, beside: 'ascii', languages: ['šėųįąžūęč', 'āēīšļņūķžģč', 'äõüöšž'] },
  {
    encodings: { 'windows-874': -3 },
    beside: 'own',
    languages: ['า่อรมก้นเงดัลแบีตสยไวิขทหพจคปืชำะูใ์ถฟุ็โผซณึญภธษศฉๆฐ'],
  },
];

// How likely each step through a text is, as logarithms.
const ASCII = -3;
const EVERYDAY = -9;
const SIGN = -4.5;
const FOREIGN_LETTER = -8;
const STRANGE = -13;
const BESIDE_OTHERS = { ascii: -3, own: -5, both: -1.5 };
const WORD_OF_OWN = -2;
const CAPITAL = -2.5;
const CAPITAL_INSIDE = -5;

const SIGNS = /[«»„“”‚‘’–—…•·°©®№€£§×±½¼µ\u00a0¿¡\u3000-\u303f\uff00-\uff60]/;
const LATIN = /\p{Script=Latin}/u;
const LETTER = /\p{L}|\p{M}/u;

type Costs = ReadonlyMap<string, number>;

/** In every language, a letter's or word's share falls with its rank. */
function costsOf(letters: string, everyday: string): Costs {
  const shares = Array.from(letters, (_, rank) => 1 / (rank + 3));
  const total = shares.reduce((sum, share) => sum + share, 0);
  const costs = new Map(Array.from(everyday, (letter) => [letter, EVERYDAY]));
  for (const [rank, letter] of [...letters].entries()) costs.set(letter, Math.log((0.9 * shares[rank]!) / total));
  return costs;
}

function everydayCharacters(encoding: string, [first, last, lowest]: readonly [number, number, number]): string {
  const bytes: number[] = [];
  for (let lead = first; lead <= last; lead++)
    for (let second = lowest; second < 0xff; second++) bytes.push(lead, second, 0x0a);
  return new TextDecoder(encoding).decode(Uint8Array.from(bytes)).replace(/[\0-\x7f\ufffd]/g, '');
}

interface Reader {
  encoding: string;
  rarity: number;
  beside: Writing['beside'];
  languages: Costs[];
}

let readers: Reader[] | undefined;

export function hasDecoder(encoding: string): boolean {
  try {
    return Boolean(new TextDecoder(encoding));
  } catch {
    return false;
  }
}

const makeReaders = (): Reader[] =>
  WRITINGS.flatMap(({ encodings, beside, everyday, languages }) =>
    Object.entries(encodings).map(([encoding, rarity]) => {
      const area = everyday?.[encoding];
      const others = area ? everydayCharacters(encoding, area) : '';
      return { encoding, rarity, beside, languages: languages.map((letters) => costsOf(letters, others)) };
    }),
  );

interface Sign {
  lower: string;
  isAscii: boolean;
  isStrange: boolean;
  /** What it costs if the language doesn't have it. */
  otherwise: number;
  /** What its place costs, whatever the language. */
  place: number;
}

function signsOf(text: string, beside: Writing['beside']): Sign[] {
  let before = { isLetter: false, isAscii: true, isCapital: false };
  return Array.from(text, (sign) => {
    const isAscii = sign < '\x80';
    const isLetter = isAscii ? /[a-z]/i.test(sign) : LETTER.test(sign);
    const lower = sign === 'İ' ? sign : sign.toLowerCase();
    const isCapital = isLetter && (lower !== sign || sign === 'İ');
    const isInside = isLetter && before.isLetter;
    const isOdd = beside === 'ascii' ? !isAscii && !before.isAscii : isInside && isAscii !== before.isAscii;
    let place = isOdd ? BESIDE_OTHERS[beside] / (isInside ? 1 : 2) : 0;
    if (isInside) {
      if (isCapital && !before.isCapital) place += CAPITAL_INSIDE;
    } else if (isLetter && !isAscii) {
      if (beside === 'own') place += WORD_OF_OWN;
      if (isCapital) place += CAPITAL;
    }
    before = { isLetter, isAscii, isCapital };
    const isForeign = beside === 'ascii' && LATIN.test(sign);
    const otherwise = SIGNS.test(sign) ? SIGN : isForeign ? FOREIGN_LETTER : STRANGE;
    return { lower, isAscii, isStrange: otherwise === STRANGE, otherwise, place };
  });
}

/** How well the bytes read in an encoding, in the language that fits best. */
function readAs({ encoding, rarity, beside, languages }: Reader, bytes: Uint8Array) {
  const whole =
    encoding === DOS
      ? Array.from(bytes, (byte) => DOS_SIGNS[byte - 0x80] ?? String.fromCharCode(byte)).join('')
      : new TextDecoder(encoding).decode(bytes);
  // The last character may be cut.
  const text = whole.replace(/\ufffd$/, '');
  const signs = signsOf(text, beside);
  const tried = languages.map((costs) => {
    let likelihood = rarity + (whole === text ? 0 : STRANGE);
    let strange = 0;
    let rare = 0;
    for (const { lower, isAscii, isStrange, otherwise, place } of signs) {
      const own = isAscii ? ASCII : costs.get(lower);
      likelihood += place + (own ?? otherwise);
      if (own === undefined && isStrange) strange++;
      if (own === EVERYDAY) rare++;
    }
    return { likelihood, strange, rare };
  });
  const best = tried.reduce((one, other) => (other.likelihood > one.likelihood ? other : one));
  const beyondAscii = signs.filter(({ isAscii }) => !isAscii).length;
  const isText = best.strange * FINE_FOR_STRANGE <= beyondAscii;
  // Misread words are often made of characters that few texts have.
  const isUsual = isText && best.rare * FINE_FOR_RARE <= beyondAscii;
  return { encoding, text, likelihood: best.likelihood, isText, isUsual };
}

/** So many times likelier than any other reading, as a logarithm, must one be that is certain. */
const CERTAIN = 6;
/** How much likelier another reading must be for a file to be wrong about itself. */
const CERTAIN_AGAINST_WORD = 30;
const FINE_FOR_STRANGE = 8;
const FINE_FOR_RARE = 2.5;
const SAMPLE_BYTES = 1000;

/** The words with bytes beyond ASCII, each once, from the file's beginning and its end. No encoding has a blank inside a character. */
function sampleOf(bytes: Uint8Array): Uint8Array {
  const sample: number[] = [];
  const known = new Set<string>();
  const isBlank = (byte: number) => byte <= 0x20;
  const wordAt = (at: number) => bytes.subarray(0, at).findLastIndex(isBlank) + 1;
  function take(from: number, most: number): number {
    let at = from;
    while (at < bytes.length && sample.length < most) {
      const length = bytes.subarray(at).findIndex(isBlank);
      const end = length < 0 ? bytes.length : at + length;
      const word = bytes.subarray(at, Math.min(end, at + SAMPLE_BYTES));
      const name = word.join();
      if (!known.has(name) && word.some((byte) => byte >= 0x80)) sample.push(...word, 0x20);
      known.add(name);
      at = end + 1;
    }
    return at;
  }
  const read = take(wordAt(bytes.findIndex((byte) => byte >= 0x80)), SAMPLE_BYTES);
  take(Math.max(read, wordAt(bytes.length - SAMPLE_BYTES)), 2 * SAMPLE_BYTES);
  return Uint8Array.from(sample.slice(0, -1));
}

/** How a text that is not Unicode is written, and whether that is beyond doubt. `named` is what the file itself says. */
export function guessEncoding(bytes: Uint8Array, named?: string): { name: string; isCertain: boolean } {
  readers ??= makeReaders();
  const sample = sampleOf(bytes);
  const readings = readers.map((reader) => readAs(reader, sample));
  const best = readings
    .filter(({ encoding }) => encoding !== DOS)
    .reduce((one, other) => (other.likelihood > one.likelihood ? other : one));
  if (named) {
    const reading = readings.find(({ encoding }) => encoding === named);
    if (!reading || best.likelihood - reading.likelihood < CERTAIN_AGAINST_WORD)
      return { name: named, isCertain: reading?.isText ?? true };
  }
  const isCertain = readings.every(
    ({ text, likelihood }) => text === best.text || best.likelihood - likelihood >= CERTAIN,
  );
  return { name: best.encoding, isCertain: isCertain && best.isUsual };
}
