/** How many jobs an agent waits for in one call, and how long. */
export const JOB_WAIT_MAX_IDS = 20;
export const JOB_WAIT_DEFAULT_SEC = 45;
export const JOB_WAIT_MAX_SEC = 50;
