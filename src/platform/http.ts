/**
 * Node's own "http". An `import` of it reads all that the module has, and so loads the web client
 * behind its `WebSocket`, which takes longer than all else that runs before the browser.
 */
export const { Agent, createServer, request, STATUS_CODES } = process.getBuiltinModule("node:http");
