/**
 * Holds the English wording for model requests, providers, keys, sign-ins and the choice of
 * models. Request errors mostly open with {k} and end in advice that fits the cause: waiting helps
 * with a rate limit, but not with a plan that lacks the model. {wait} and {renewal} take optional
 * fragments that bring their own leading space, so an empty one leaves no gap. {n|second|seconds}
 * picks the form by number: with n = 1 the rate-limit text reads "try again (the provider asks for
 * 1 second), or choose another model". The two "[models]" texts end in a colon so that details can
 * follow.
 */
export default {
  '问不到系统钥匙串：要用的程序在这台电脑上运行不了（{why}）。已保存的内容都没有动':
    'The system’s keychain can’t be asked: the program for it doesn’t run on this computer ({why}). What is saved stays as it is',
  模型请求失败: 'The request to the model failed',
  '{k}：服务端说客户端版本太旧。请更新 Lumivane 后重试':
    '{k}: The provider says this client is too old. Update Lumivane and try again',
  '{k}：模型或服务商的内容审核拒绝了这次请求。请换个说法，或换一个模型':
    '{k}: The model or its provider’s content rules refused this request. Put it differently, or choose another model',
  '{k}：内容超出了这个模型的上下文长度。请缩短内容，或换一个上下文更长的模型':
    '{k}: This is more than the model’s context holds. Shorten it, or choose a model with a longer context',
  '{k}：内容太大，服务商不收。请缩短内容或减少图片':
    '{k}: This is too large for the provider. Shorten it or leave out pictures',
  '{k}：这个账号的额度用完了。请到服务商那里充值或等额度恢复{renewal}，也可以在设置里换一个模型':
    '{k}: This account’s allowance is used up. Top it up with the provider, wait until it renews{renewal}, or choose another model in Settings',
  '（服务商说 {time} 恢复）': ' (the provider says {time})',
  '{k}：这个账号今天的用量到上限了，几小时后或明天才恢复{wait}。现在要用，请换一个模型':
    '{k}: This account has reached its limit for today, which renews in some hours or tomorrow{wait}. To go on now, choose another model',
  '{k}：这个账号的套餐不含这个模型，等也没用。请换一个模型，或在服务商那里升级':
    '{k}: This account’s plan doesn’t include the model, so waiting won’t help. Choose another model, or upgrade with the provider',
  '{k}：账号余额不够付这次请求可能的最高费用。请充值，或换一个便宜些的模型':
    '{k}: The account’s balance doesn’t cover the most that this request could cost. Top it up, or choose a cheaper model',
  '{k}：这一次请求就超过了账号每分钟的用量上限，等也没用。请缩短内容、换一个模型，或在服务商那里升级':
    '{k}: This request alone is more than the account may use in a minute, so waiting won’t help. Shorten it, choose another model, or upgrade with the provider',
  '{k}：服务商不向你网络所在的国家或地区提供服务。请换一家服务商的模型；如果人在支持的地区，请检查代理':
    '{k}: The provider doesn’t serve the country or region of your network. Choose another provider’s model; if you are in a supported place, check your proxy',
  '{k}：服务商不接受从这里发出的请求，多半是因为它不向这个国家或地区提供服务。请检查代理，或换一家服务商的模型':
    '{k}: The provider accepts no requests from here, most likely since it doesn’t serve this country or region. Check your proxy, or choose another provider’s model',
  '{k}：连不上模型服务。请检查网络或代理，然后重试':
    '{k}: Can’t reach the model’s provider. Check your network or proxy, then try again',
  '{k}：API key 不对，或者登录已失效。请在设置里重新填写或登录':
    '{k}: The API key is wrong or the sign-in has expired. Enter the key or sign in again in Settings',
  '{k}：请求太频繁，被服务商限流了。请等一会儿再试{wait}，或换一个模型':
    '{k}: The provider’s rate limit was reached. Wait a moment and try again{wait}, or choose another model',
  '（服务商说要等 {n} 秒）': ' (the provider asks for {n} {n|second|seconds})',
  '（服务商说要等 {n} 分钟）': ' (the provider asks for {n} {n|minute|minutes})',
  '{k}：服务商没有这个模型，或者这个账号不能用它。请在设置里换一个模型':
    '{k}: The provider has no such model, or this account can’t use it. Choose another model in Settings',
  '模型收下了请求，却什么也没有回答。请再试一次，或换一个模型':
    'The model took the request but answered nothing. Try again, or choose another model',
  '模型的回复到了长度上限还没写完。请缩短内容，或换一个模型':
    'The model’s reply reached its length limit before it was complete. Please shorten the content or choose another model',
  '{k}：回复到一半连接断了。请重试': '{k}: The connection broke in the middle of the reply. Please try again',
  '{k}：服务商那边出了故障或太忙。请稍后重试，或换一个模型':
    '{k}: The provider is down or overloaded. Try again later, or choose another model',
  '本地模型不见了：{key}': 'Local model not found: {key}',
  本地: 'Local',
  '没有这个服务商：{provider}': 'There is no such provider: {provider}',
  '这不像 API key：里面不该有空格、换行或中文字符':
    'That doesn’t look like an API key: a key has no spaces, line breaks or special letters',
  '还没有可用的模型：请在设置里登录或填写 API key': 'No model available yet. Sign in or enter an API key in Settings.',
  模型不存在: 'There is no such model',
  '[models] 取列表失败：': '[models] The list of models could not be fetched:',
  '[models] 取公开目录失败：': '[models] The public catalogue could not be fetched:',
  已取消: 'Cancelled',
  '系统钥匙串锁着或拒绝了访问。请解锁后重试；已保存的 key 和登录都没有动':
    'The system keychain is locked or refused access. Unlock it and try again; your saved keys and sign-ins are untouched',
  '找不到系统钥匙串，已保存的 key 和登录要靠它才能读出。请启动钥匙串服务后重试；它们都没有动':
    'The system keychain can’t be found, and your saved keys and sign-ins can’t be read without it. Start the keychain service and try again; they are untouched',

  'AI 模型': 'AI models',
  'Zarize 和阅读助手': 'Zarize, reading assistant',
  'key 加密保存在这台电脑上，只发给这个服务商。':
    'The key is stored encrypted on this computer and sent to this provider only.',
  'key 和登录加密保存在这台电脑上，密钥由系统钥匙串保管。':
    'Keys and sign-ins are stored encrypted on this computer, protected by the system keychain.',
  'key 来自环境变量': 'Key from an environment variable',
  '{name} 的 API key': 'API key for {name}',
  '{name}（现在用不了）': '{name} (unavailable)',
  一般的问答和生成: 'General questions',
  不推理: 'Off',
  不设置: 'Not set',
  中等: 'Medium',
  很高: 'Very high',
  最高: 'Maximum',
  极低: 'Minimal',
  较低: 'Low',
  较高: 'High',
  '之后要再用它的模型，需要重新登录或填写 key。': 'To use its models again you will have to sign in or enter a key.',
  '保存后，这个 key 会取代现在的登录。': 'This key will take the place of your sign-in.',
  各项任务用的模型: 'Models by task',
  '填写 key': 'Enter key',
  复制失败: 'Couldn’t copy',
  复制链接: 'Copy link',
  大模型: 'Large model',
  小模型: 'Small model',
  最强模型: 'Strongest model',
  '如果这里没有自动继续，请粘贴浏览器最后显示的网址或授权码：':
    'If nothing happens here by itself, paste the address or code that the browser shows last:',
  对话模型: 'Chat model',
  '已保存 API key': 'API key saved',
  已复制: 'Copied',
  '已登录 {name}': 'Signed in to {name}',
  已登录: 'Signed in',
  打开登录页面: 'Open the sign-in page',
  打开设置: 'Open Settings',
  '推理强度：越高越慢、越贵，也越仔细': 'Reasoning effort: higher is slower and costs more, but is more careful',
  智能体档位: 'Agent tiers',
  智能体模型: 'Agent model',
  '更换 key': 'Change key',
  服务商: 'Providers',
  '模型：{n}': 'Models: {n}',
  '正在等待登录完成…': 'Waiting for the sign-in to finish…',
  '没能登录：{message}': 'Couldn’t sign in: {message}',
  测试: 'Test',
  '测试中…': 'Testing…',
  添加服务商: 'Add a provider',
  '用订阅账号登录，或者填写 API key': 'Sign in with a subscription, or enter an API key',
  '登录 {name}': 'Sign in to {name}',
  登录: 'Sign in',
  '移除 {name} 的 API key？': 'Remove the API key for {name}?',
  移除: 'Remove',
  '粘贴 API key': 'Paste the API key',
  翻译文字和页面: 'Translates text and pages',
  翻译模型: 'Translation model',
  自动: 'Auto',
  '自动（{name}）': 'Auto ({name})',
  '设好的档位排在对话的模型菜单最前面。小模型也用来审查自动批准的操作。':
    'The tiers that you set head a chat’s model menu. The small model also reviews actions that are approved automatically.',
  '识别摘录、整理目录': 'Reads excerpts, makes contents',
  识图模型: 'Vision model',
  '请在浏览器里完成登录。': 'Finish signing in in your browser.',
  '请在这个网页上输入下面的验证码：': 'Enter the code below on this page:',
  '以前保存的 key 和登录读不出来了：存放它们的文件或密钥坏了。请重新登录或填写；旧文件会留在数据文件夹里。':
    'Your saved keys and sign-ins can’t be read any more: their file or the key to it is damaged. Sign in or enter them again; the old file stays in the data folder.',
  '这里没有系统钥匙串可用：key 和登录仍然加密保存，但解密用的密钥就放在数据文件夹里，能读你文件的人或程序也能解开它们。':
    'No system keychain is available here. Keys and sign-ins are still encrypted, but the key to them lies in the data folder, so anyone or any program that can read your files can unlock them.',
  '退出 {name} 的登录？': 'Sign out of {name}?',
  退出登录: 'Sign out',
  重新登录: 'Sign in again',
} satisfies Record<string, string>;
