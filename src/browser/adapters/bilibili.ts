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
  css(".file-item-content-status-text, [class*='upload-status']", "上传完成"),
  css("[class*='replace-btn']", "更换视频"),
);
const title = find(
  placeholder("请输入稿件标题|标题"),
  css("input[maxlength='80'], input[placeholder*='标题']"),
);
const description = find(
  css(
    ".ql-editor[contenteditable='true'], textarea[placeholder*='简介'], [contenteditable='true']",
  ),
  placeholder("填写更全面的相关信息|简介"),
);
const receipt = {
  method: "POST",
  successJsonPath: { path: "code", equals: 0 },
  errorMessageJsonPath: "message",
} as const;

export const BILIBILI: PlatformAdapter = {
  platform: "bilibili",
  adapterVersion: 1,
  allowedDomains: [
    "*.bilibili.com",
    "*.bilibili.cn",
    "*.bilivideo.com",
    "*.hdslb.com",
    "*.biliimg.com",
  ],
  policy: policyWith({ minIntervalSec: 90, maxPerHour: 8 }),
  urls: {
    loginUrl: "https://passport.bilibili.com/login",
    uploadEntryUrl: "https://member.bilibili.com/platform/upload/video/frame",
    accountHomeUrl: "https://member.bilibili.com/platform/home",
  },
  authCheck: {
    loggedInCookieNames: ["SESSDATA", "DedeUserID"],
    loggedInLocator: find(css(".header-avatar, [class*='avatar'], .nav-upload-btn")),
    profileNameLocator: find(css(".user-name, [class*='nick-name'], [class*='uname']")),
  },
  challengeDetectors: [
    {
      kind: "login_required",
      urlPattern: "passport\\.bilibili\\.com/login",
      locator: find(css(".bili-mini-login, .login-pwd-wp, [class*='qrcode-login']")),
    },
    {
      kind: "captcha_or_verification",
      locator: find(css(".geetest_panel, .geetest_widget, [class*='bili-verify']")),
    },
  ],
  forbiddenClicks: forbidding("花火商单|起飞推广|电池充值|贝壳提现", "删除稿件|注销账号|退出登录"),
  upload: {
    videoInput: find(
      css("input[type='file'][accept*='mp4'], .bcc-upload input[type='file']"),
      css("input[type='file']"),
    ),
    maxSizeBytes: 8 * 1024 ** 3,
    acceptedExtensions: [".mp4", ".mov", ".flv", ".mkv"],
    uploadingProgressLocator: find(css(".file-item-content-progress, [class*='upload-progress']")),
    uploadCompleteLocator: complete,
    uploadErrorLocator: find(css("[class*='upload-fail'], .bcc-message--error")),
    coverTrigger: find(
      css(".cover-select-content-pick, [class*='change-cover']", "更改封面|上传封面"),
    ),
    coverInput: COVER_INPUT,
    coverConfirmButton: find(role("button", "完成|确定")),
  },
  form: {
    title: { locator: title, maxLength: 80 },
    description: { locator: description, maxLength: 2000, hashtagMode: "append-text" },
  },
  consistencyChecks: checksOf(complete, { title, description }),
  submit: {
    draftButton: find(role("button", "存草稿"), css(".submit-draft, span, button", "^存草稿$")),
    publishButton: find(role("button", "立即投稿"), css(".submit-add, span, button", "^立即投稿$")),
  },
  receipts: [
    {
      ...receipt,
      intent: "publish",
      urlPattern: "*member.bilibili.com/x/vu/web/add*",
      postIdJsonPath: "data.bvid",
      shareUrlTemplate: "https://www.bilibili.com/video/{postId}",
    },
    {
      ...receipt,
      intent: "draft",
      urlPattern: "*member.bilibili.com/x/vu/web/draft*",
      draftIdJsonPath: "data.aid",
    },
  ],
};
