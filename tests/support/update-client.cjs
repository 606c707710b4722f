// In place of the host's update client, which needs Electron's network and a real installer. The feed is a folder:
// `version` names the release, its download ends once `installer` is there, and installing leaves `installed`.
const { EventEmitter } = require('node:events');
const { existsSync, readFileSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const { app } = require('electron');

const inFeed = (name) => join(process.env.UPDATE_FEED, name);
const autoUpdater = new EventEmitter();
let download;

autoUpdater.checkForUpdates = async () => {
  autoUpdater.emit('checking-for-update');
  const updateInfo = { version: readFileSync(inFeed('version'), 'utf8') };
  const isUpdateAvailable = updateInfo.version !== app.getVersion();
  autoUpdater.emit(isUpdateAvailable ? 'update-available' : 'update-not-available', updateInfo);
  clearInterval(download);
  if (isUpdateAvailable) download = setInterval(goOn, 300, updateInfo);
  return { isUpdateAvailable, updateInfo };
};

function goOn(updateInfo) {
  if (!existsSync(inFeed('installer'))) return autoUpdater.emit('download-progress', { percent: 40 });
  clearInterval(download);
  autoUpdater.emit('update-downloaded', updateInfo);
}

autoUpdater.quitAndInstall = () => {
  writeFileSync(inFeed('installed'), '');
  setImmediate(() => app.quit());
};

module.exports = { autoUpdater };
