// Keeps whole scans: their record, their model at signed addresses, their size and photographs.
export const settings = address => ({ scanServerAddress: address + '/scans' });

const done = (request, more) => ({
  body: { status: 200, message: 'ok', id: request.names.id ?? '', url: request.address, scan_signed_upload_urls: [], ...more },
});
export const routes = {
  'PUT /scans/api/scan': request => {
    const { id, scan_files } = JSON.parse(request.body());
    return done(request, { id, scan_signed_upload_urls: scan_files.map(name => `${request.address}/storage/${id}/${name}?signature=secret%2F1`) });
  },
  'PUT /storage/:id/:name': request => ({ status: request.query.signature === 'secret/1' ? 200 : 403, body: '' }),
  'PUT /scans/api/scan/:id/measurement': done,
  'POST /scans/api/scan/:id/image': done,
  'GET /scans/scan/:id': request => ({ body: `<p>${request.names.id}</p>` }),
};
