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
  css("[class*='reupload'], [class*='replace']", "重新上传|替换视频"),
  role("button", "重新上传|替换视频"),
);
const title = find(
  placeholder("填写标题|标题会有更多赞"),
  css("input.d-text, input[placeholder*='标题']"),
);
const description = find(
  css(".tiptap.ProseMirror[contenteditable='true'], #post-textarea, [contenteditable='true']"),
  placeholder("输入正文描述|添加正文"),
);
const receipt = {
  method: "POST",
  successJsonPath: { path: "success", equals: true },
  errorMessageJsonPath: "msg",
} as const;

export const XIAOHONGSHU: PlatformAdapter = {
  platform: "xiaohongshu",
  adapterVersion: 1,
  allowedDomains: ["*.xiaohongshu.com", "*.xhscdn.com", "*.rednote.com"],
  policy: policyWith({ minIntervalSec: 60, maxPerHour: 10 }),
  urls: {
    loginUrl: "https://creator.xiaohongshu.com/login",
    uploadEntryUrl: "https://creator.xiaohongshu.com/publish/publish",
    accountHomeUrl: "https://creator.xiaohongshu.com/new/home",
  },
  authCheck: {
    loggedInCookieNames: [
      "galaxy_creator_session_id",
      "access-token-creator.xiaohongshu.com",
      "customer-sso-sid",
    ],
    loggedInLocator: find(
      role("button", "发布笔记|上传视频"),
      css("[class*='user-info'] [class*='name'], a[href*='/publish/publish']"),
    ),
    profileNameLocator: find(css("[class*='name-box'], [class*='user-name'], [class*='nickname']")),
  },
  challengeDetectors: [
    {
      kind: "login_required",
      urlPattern: "creator\\.xiaohongshu\\.com/login",
      locator: find(css("[class*='login-box'], input[placeholder*='手机号']")),
    },
    {
      kind: "captcha_or_verification",
      locator: find(
        css("[class*='red-captcha'], [class*='verify-slider'], iframe[src*='captcha']"),
      ),
    },
  ],
  forbiddenClicks: forbidding("薯条推广|充值|专业号认证付费|钱包", "删除笔记|注销账号|退出登录"),
  upload: {
    videoInput: find(
      css("input.upload-input[type='file'], input[type='file'][accept*='mp4']"),
      css("input[type='file']"),
    ),
    maxSizeBytes: 10 * 1024 ** 3,
    acceptedExtensions: [".mp4", ".mov"],
    uploadingProgressLocator: find(css("[class*='progress'], [class*='uploading']")),
    uploadCompleteLocator: complete,
    uploadErrorLocator: find(css("[class*='upload-fail'], [class*='d-toast-error']")),
    coverTrigger: find(css("[class*='cover-edit'], [class*='edit-cover']", "设置封面|编辑封面")),
    coverInput: COVER_INPUT,
    coverConfirmButton: find(role("button", "确定|完成")),
  },
  form: {
    title: { locator: title, maxLength: 20 },
    description: { locator: description, maxLength: 1000, hashtagMode: "inline-type-enter" },
    visibility: {
      public: find(role("radio", "公开可见"), css("label, [class*='radio']", "公开可见")),
      private: find(role("radio", "仅自己可见"), css("label, [class*='radio']", "仅自己可见")),
    },
  },
  consistencyChecks: checksOf(complete, { title, description }),
  submit: {
    draftButton: find(role("button", "暂存离开"), css("button", "暂存离开")),
    publishButton: find(role("button", "^发布$"), css("button.publishBtn, button", "^发布$")),
  },
  receipts: [
    {
      ...receipt,
      intent: "publish",
      urlPattern: "*xiaohongshu.com/web_api/sns/v2/note*",
      postIdJsonPath: "data.id",
      shareUrlTemplate: "https://www.xiaohongshu.com/explore/{postId}",
    },
    {
      ...receipt,
      intent: "draft",
      urlPattern: "*xiaohongshu.com*draft*",
      draftIdJsonPath: "data.id",
    },
  ],
};
