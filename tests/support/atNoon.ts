/**
 * Makes it noon here, and on all that is started from here: a test that books something for today may run at midnight. To
 * be imported before anything else.
 */
const hours = new Date().getUTCHours() - 12;
process.env.TZ = `Etc/GMT${hours < 0 ? '' : '+'}${hours}`;
