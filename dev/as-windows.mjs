/** Has Wine do what Windows does. Loaded first by windows.sh. */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { Socket } from "node:net";

// Wine 8 fails here, and "fetch" with it.
Socket.prototype.setKeepAlive = function () {
  return this;
};

// Ordinary users of Windows may make no links but junctions. Wine says that it made one, and didn't.
function refuse(_, path) {
  const message = `EPERM: operation not permitted, symlink '${path}'`;
  throw Object.assign(new Error(message), { code: "EPERM", syscall: "symlink", path });
}
fs.symlinkSync = refuse;
fs.promises.symlink = async (target, path) => refuse(target, path);
syncBuiltinESMExports();
