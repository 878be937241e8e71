/** Where skills are found on the web, each host in one place. */
export const HOSTS = {
  skillsSh: "skills.sh",
  clawhub: "clawhub.ai",
  github: "github.com",
  githubApi: "api.github.com",
  githubArchive: "codeload.github.com",
  githubRaw: "raw.githubusercontent.com",
  gist: "gist.github.com",
  gistRaw: "gist.githubusercontent.com",
  xPosts: "publish.twitter.com",
} as const;

/** Places that need a reader of their own. */
export const DOMAINS = {
  x: ["x.com", "twitter.com"],
  reddit: ["reddit.com"],
  xiaohongshu: ["xiaohongshu.com", "xhslink.com"],
  wechat: ["mp.weixin.qq.com"],
  notion: ["notion.site", "notion.so"],
  feishu: ["feishu.cn", "larksuite.com"],
} as const;

export type SocialPlatform = keyof typeof DOMAINS | "blog";

/** A page of one of them. A segment may itself hold some, as the name of a branch does. */
export function pageAt(host: string, ...path: string[]): string {
  const segments = path.flatMap((one) => one.split("/")).map(encodeURIComponent);
  return `https://${host}/${segments.join("/")}`;
}

/** Whether a host is the given one, with or without "www". */
export const isHost = (host: string, name: string) => host === name || host === `www.${name}`;

/** Whether a host is one of some domains, or lies under one. */
export const isWithin = (host: string, domains: readonly string[]) =>
  domains.some((name) => host === name || host.endsWith(`.${name}`));

/** Some have their posts only on hosts of their own below the domain. */
const POSTS: [SocialPlatform, RegExp][] = [
  ["x", /(?:^|\.)(?:x|twitter)\.com$/],
  ["reddit", /(?:^|\.)reddit\.com$/],
  ["xiaohongshu", /(?:^|\.)xiaohongshu\.com$|^xhslink\.com$/],
  ["wechat", /^mp\.weixin\.qq\.com$/],
  ["notion", /(?:^|\.)notion\.so$|\.notion\.site$/],
  ["feishu", /\.(?:feishu\.cn|larksuite\.com)$/],
];

/** Which of those places a host belongs to. */
export function detectSocialPlatform(hostname: string): SocialPlatform {
  const host = hostname.toLowerCase();
  return POSTS.find(([, hosts]) => hosts.test(host))?.[0] ?? "blog";
}
