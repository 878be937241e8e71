/** A site by its domains, of which it uses any subdomain. */
const site = (...domains: string[]) =>
  new RegExp(`^(.+\\.)?(${domains.join("|").replaceAll(".", "\\.")})$`, "i");

export const DOUYIN_HOST_RE = site("douyin.com", "iesdouyin.com");
export const KUAISHOU_HOST_RE = site("kuaishou.com", "chenzhongtech.com");
export const XHS_HOST_RE = site("xiaohongshu.com");
export const INSTAGRAM_HOST_RE = site("instagram.com");

/** Hosts that only lead to a post's real address. */
const SHORT_LINK_HOSTS = new Set([
  "v.douyin.com",
  "v.kuaishou.com",
  "v.m.chenzhongtech.com",
  "b23.tv",
  "bili2233.cn",
  "xhslink.com",
  "vm.tiktok.com",
  "vt.tiktok.com",
  "t.co",
  "t.cn",
  "instagr.am",
  "fb.watch",
  "redd.it",
]);

export const isShortLinkHost = (host: string) => SHORT_LINK_HOSTS.has(host.toLowerCase());

/** Hosts whose addresses are recognised without "https://" before them. */
export const BARE_HOSTS = [
  "(?:(?:www|m|v)\\.)?douyin\\.com",
  "(?:www\\.)?iesdouyin\\.com",
  "(?:(?:www|m|v)\\.)?kuaishou\\.com",
  "(?:v\\.m\\.)?chenzhongtech\\.com",
  "(?:(?:vt|vm|m|www)\\.)?tiktok\\.com",
  "b23\\.tv",
  "bili2233\\.cn",
  "(?:(?:www|m)\\.)?bilibili\\.com",
  "xhslink\\.com",
  "(?:(?:www|m)\\.)?xiaohongshu\\.com",
  "youtu\\.be",
  "(?:(?:www|m)\\.)?youtube\\.com",
  "(?:(?:www|m|video)\\.)?weibo\\.com",
  "(?:m\\.)?weibo\\.cn",
  "t\\.cn",
  "(?:(?:www|m)\\.)?ixigua\\.com",
  "t\\.co",
  "(?:www\\.)?(?:x|twitter)\\.com",
  "(?:www\\.)?instagram\\.com",
  "instagr\\.am",
  "fb\\.watch",
  "redd\\.it",
];
