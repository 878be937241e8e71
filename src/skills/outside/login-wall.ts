/*
 * Decides from a page's status, address, title and text whether it is a login wall. Status comes
 * first, then phrases tied to known hosts, then general phrases. The less specific the evidence,
 * the shorter the text must be.
 */
import { DOMAINS, isWithin } from "./source-hosts.ts";

const LOOKED_AT = 3000;
/** Who says much more than this shows a page and no wall. */
const SHORT_TEXT = 800;
const VERY_SHORT_TEXT = 240;

const LOGIN_WALL_HOST_PATTERNS: { domains: readonly string[]; markers: RegExp }[] = [
  {
    domains: DOMAINS.x,
    markers:
      /log in to x|sign in to x|don['’]t miss what['’]s happening|javascript is not available|something went wrong\. try reloading|create account/i,
  },
  {
    domains: DOMAINS.xiaohongshu,
    markers:
      /登录探索更多|登录后查看|扫码登录|请先登录|安全验证|拖动滑块|立即登录|小红书\s*-\s*你的生活/i,
  },
  {
    domains: DOMAINS.wechat,
    markers: /环境异常|完成验证|去验证|该内容已被发布者删除|请在微信客户端打开/i,
  },
  {
    domains: [...DOMAINS.notion, ...DOMAINS.feishu],
    markers:
      /sign in to notion|log in to continue|登录飞书|申请访问权限|需要登录|no access to this page/i,
  },
];
const STRONG_SIGN = /环境异常|完成验证|登录探索更多|扫码登录|javascript is not available/i;
const GENERIC_LOGIN_WALL_RE =
  /\b(?:sign in to continue|log in to view|please log in|please sign in|verify you are human|captcha|access denied|enable javascript and cookies)\b|请先登录|扫码登录|登录后查看|人机验证/i;

/** Whether a page only asks its reader to sign in, or to prove that they are a person. */
export function detectLoginWall(page: {
  url: string;
  title: string;
  text: string;
  status?: number;
}): boolean {
  const { url, title, text, status } = page;
  if (status === 401 || status === 403) return true;
  // Phrases are sought in the title and the start of the text, while the length below is that of
  // the whole trimmed text.
  const said = `${title}\n${text.slice(0, LOOKED_AT)}`;
  const { length } = text.trim();
  const host = URL.parse(url)?.hostname.toLowerCase() ?? "";
  const isWall = LOGIN_WALL_HOST_PATTERNS.some(
    ({ domains, markers }) => isWithin(host, domains) && markers.test(said),
  );
  // On a known host, 500 characters with a marker are a wall; 800 need a strong sign as well.
  if (isWall && (length < SHORT_TEXT || STRONG_SIGN.test(said))) return true;
  // On other hosts a general phrase counts only below 240 characters, so a long article about
  // captchas passes.
  return length < VERY_SHORT_TEXT && GENERIC_LOGIN_WALL_RE.test(said);
}
