/** Where skills are found on the web, each host in one place. */
export const HOSTS = {
  skillsSh: "skills.sh",
  clawhub: "clawhub.ai",
  github: "github.com",
  githubApi: "api.github.com",
  githubRaw: "raw.githubusercontent.com",
  gist: "gist.github.com",
  gistRaw: "gist.githubusercontent.com",
} as const;

export type SocialPlatform =
  "x" | "reddit" | "xiaohongshu" | "wechat" | "notion" | "feishu" | "blog";

/** Whether a host is the given one, with or without "www". */
export const isHost = (host: string, name: string) => host === name || host === `www.${name}`;

const isBelow = (host: string, name: string) => host.endsWith(`.${name}`);
export const isAtOrBelow = (host: string, name: string) => host === name || isBelow(host, name);

const X_DOMAINS = ["x.com", "twitter.com"];

/** Which of the places that need a reader of their own a host belongs to. */
export function detectSocialPlatform(hostname: string): SocialPlatform {
  const host = hostname.toLowerCase();
  if (X_DOMAINS.some((name) => isAtOrBelow(host, name))) return "x";
  if (isAtOrBelow(host, "reddit.com")) return "reddit";
  if (isAtOrBelow(host, "xiaohongshu.com") || host === "xhslink.com") return "xiaohongshu";
  if (host === "mp.weixin.qq.com") return "wechat";
  if (isBelow(host, "notion.site") || isAtOrBelow(host, "notion.so")) return "notion";
  if (isBelow(host, "feishu.cn") || isBelow(host, "larksuite.com")) return "feishu";
  return "blog";
}
