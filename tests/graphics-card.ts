/**
 * Gives this process and its workers a graphics card: Chromium brings one that calculates on the
 * processor. To be imported before the first model opens.
 */
process.env.VK_ICD_FILENAMES = "/usr/lib/chromium/vk_swiftshader_icd.json";
