// `npm start`. Node reads files with four threads, and one server that has gone away would hold them all for minutes.
// Their number must stand before the first file is read, hence before any module is loaded.
process.env.UV_THREADPOOL_SIZE ??= '64'
void import('./start.mjs')
