import type { PlatformAdapter } from "./adapter-document.ts";
import {
  COVER_INPUT,
  checksOf,
  css,
  find,
  forbidding,
  placeholder,
  policyWith,
  role,
} from "./parts-of-documents.ts";

const complete = find(
  css("[class*='reupload'], [class*='replace-video']", "重新上传|更换视频"),
  role("button", "重新上传|更换视频"),
);
const title = find(placeholder("填写作品标题|标题"), css("input[placeholder*='标题']"));
const description = find(
  css(
    ".zone-container[contenteditable='true'], [data-slate-editor='true'], [contenteditable='true']",
  ),
  placeholder("作品简介|添加作品简介"),
);
const receipt = {
  method: "POST",
  successJsonPath: { path: "status_code", equals: 0 },
  errorMessageJsonPath: "status_msg",
} as const;

export const DOUYIN: PlatformAdapter = {
  platform: "douyin",
  adapterVersion: 1,
  allowedDomains: [
    "*.douyin.com",
    "*.douyinstatic.com",
    "*.douyinpic.com",
    "*.bytedance.com",
    "*.byteimg.com",
    "*.bytegoofy.com",
    "*.bytescm.com",
    "*.bytetos.com",
    "*.zijieapi.com",
    "*.snssdk.com",
    "*.pstatp.com",
  ],
  policy: policyWith({ minIntervalSec: 60, maxPerHour: 10 }),
  urls: {
    loginUrl: "https://creator.douyin.com/",
    uploadEntryUrl: "https://creator.douyin.com/creator-micro/content/upload",
    accountHomeUrl: "https://creator.douyin.com/creator-micro/home",
  },
  authCheck: {
    loggedInCookieNames: ["sessionid", "sessionid_ss", "sid_guard"],
    loggedInLocator: find(
      role("button", "发布视频|高清发布"),
      css("a[href*='/creator-micro/content/upload']"),
    ),
    profileNameLocator: find(
      css("[class*='user-name'], [class*='nickname'], [class*='header'] [class*='name']"),
    ),
  },
  challengeDetectors: [
    {
      kind: "login_required",
      urlPattern: "creator\\.douyin\\.com/?(\\?.*)?$",
      locator: find(
        role("button", "扫码登录|验证码登录|登录"),
        css("[class*='login-panel'], [class*='qrcode']"),
      ),
    },
    {
      kind: "captcha_or_verification",
      locator: find(
        css("#captcha_container, [class*='secsdk-captcha'], iframe[src*='verifycenter']"),
      ),
    },
  ],
  forbiddenClicks: forbidding("DOU\\+|付费推广|充值|钱包|提现", "删除作品|注销账号|解绑|退出登录"),
  upload: {
    videoInput: find(
      css("input[type='file'][accept*='video'], input[type='file'][accept*='mp4']"),
      css("input[type='file']"),
      role("button", "上传视频|点击上传"),
    ),
    maxSizeBytes: 4 * 1024 ** 3,
    acceptedExtensions: [".mp4", ".mov", ".webm"],
    uploadingProgressLocator: find(css("[class*='upload-progress'], [class*='progress-text']")),
    uploadCompleteLocator: complete,
    uploadErrorLocator: find(css("[class*='upload-error'], [class*='semi-toast-error']")),
    coverTrigger: find(css("[class*='cover-select'], [class*='edit-cover']", "选择封面|设置封面")),
    coverInput: COVER_INPUT,
    coverConfirmButton: find(role("button", "完成|确定")),
  },
  form: {
    title: { locator: title, maxLength: 30 },
    description: { locator: description, maxLength: 1000, hashtagMode: "inline-type-enter" },
    visibility: {
      public: find(role("radio", "^公开"), css("label", "^公开$")),
      friends: find(role("radio", "好友可见"), css("label", "好友可见")),
      private: find(role("radio", "私密|仅自己可见"), css("label", "私密|仅自己可见")),
    },
  },
  consistencyChecks: checksOf(complete, { title, description }),
  submit: {
    draftButton: find(role("button", "暂存离开|存草稿"), css("button", "暂存离开|存草稿")),
    publishButton: find(role("button", "^发布$"), css("button", "^发布$")),
  },
  receipts: [
    {
      ...receipt,
      intent: "publish",
      urlPattern: "*creator.douyin.com*/aweme/create*",
      postIdJsonPath: "aweme.aweme_id",
      shareUrlTemplate: "https://www.douyin.com/video/{postId}",
    },
    {
      ...receipt,
      intent: "draft",
      urlPattern: "*creator.douyin.com*/draft*",
      draftIdJsonPath: "draft_id",
    },
  ],
};
