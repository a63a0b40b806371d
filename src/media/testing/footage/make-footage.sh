#!/bin/bash
# Makes the files of this folder with programs that share no code with our readers: ffmpeg, oiiotool and ImageMagick.
# A film has 12 frames of 64 x 32 at 30 fps. Its top half holds the frame's number in four cells (white = 1, the lowest
# bit on the left); below lie C81E1E and 1EC81E, the latter half transparent in "alpha" files. A tone begins at 0.2 s.
set -eu
cd "$(dirname "$0")"
ff() { ffmpeg -nostdin -v error -y "$@"; }
bit='255*mod(floor(N/pow(2,floor(X/16))),2)'
card="color=s=64x32:r=30:d=0.4,format=gbrap,geq=r='if(lt(Y,16),$bit,if(lt(X,32),200,30))':g='if(lt(Y,16),$bit,if(lt(X,32),30,200))':b='if(lt(Y,16),$bit,30)':a='if(gte(Y,16)*gte(X,32),128,255)'"
CARD=(-f lavfi -i "$card")
TONE=(-f lavfi -i "aevalsrc='gte(t,0.2)*lt(t,0.25)*sin(2000*PI*t)/2':s=48000:d=0.4")
TAGS=(-colorspace bt709 -color_primaries bt709 -color_trc bt709)
TO709=scale=out_color_matrix=bt709
H264=(-vf $TO709 "${TAGS[@]}" -c:v libx264 -crf 10 -bf 3 -g 8 -pix_fmt yuv420p)

ff "${CARD[@]}" "${TONE[@]}" "${H264[@]}" -c:a aac h264-aac.mp4
ff -i h264-aac.mp4 -c copy h264-aac.mkv
ff "${CARD[@]}" "${H264[@]}" -vf scale=48:32:flags=neighbor,setsar=4/3,$TO709 h264-anamorphic.mp4
ff "${CARD[@]}" "${H264[@]}" -use_editlist 0 h264-no-edit-list.mp4
ff "${CARD[@]}" "${TONE[@]}" -vf $TO709 "${TAGS[@]}" -c:v libvpx-vp9 -crf 10 -pix_fmt yuv420p -c:a libopus vp9-opus.webm
ff "${CARD[@]}" -vf $TO709 "${TAGS[@]}" -c:v prores_ks -profile:v 4 -pix_fmt yuva444p10le prores-alpha.mov
ff "${CARD[@]}" -vf scale=32:32:flags=neighbor,setsar=2,$TO709 "${TAGS[@]}" -c:v prores_ks -pix_fmt yuv422p10le \
  prores-anamorphic.mov
ff "${CARD[@]}" -vf transpose=2,scale=out_color_matrix=bt601 -c:v prores_ks -pix_fmt yuv422p10le lying.mov
ff -i lying.mov -c copy -colorspace smpte170m -color_primaries bt709 -color_trc bt709 -movflags write_colr \
  -metadata:s:v rotate=270 prores-601-turned.mov
# Two frames that are 0057B8 on the left and FFCD00 on the right.
BLUE=(-f lavfi -i "color=0x0057B8:s=64x32:r=30:d=0.06,format=gbrap,drawbox=32:0:32:32:0xFFCD00:fill")
ff "${BLUE[@]}" -vf $TO709 "${TAGS[@]}" -c:v prores_ks -pix_fmt yuv422p10le prores-blue.mov
ff "${BLUE[@]}" -vf $TO709 "${TAGS[@]}" -c:v libvpx-vp9 -crf 4 -pix_fmt yuva420p blue-alpha.webm
for name in blue-untagged.mp4 blue-untagged.webm; do ff "${BLUE[@]}" -vf scale=out_color_matrix=bt601 -crf 10 -pix_fmt yuv420p $name; done
ff "${BLUE[@]}" -vf scale=out_color_matrix=bt601 -c:v prores_ks -pix_fmt yuv422p10le blue-untagged.mov
HLG=format=gbrp,zscale=tin=iec61966-2-1:pin=709:min=gbr:rin=full:t=arib-std-b67:p=2020:m=2020_ncl:r=limited:npl=203
ff "${CARD[@]}" -vf transpose=2,$HLG,format=yuv420p10le -c:v libvpx-vp9 -crf 10 lying.mp4
ff -i lying.mp4 -c copy -metadata:s:v rotate=270 hlg-turned.mp4
ff "${CARD[@]}" -frames:v 2 -vf transpose=2,$HLG,format=yuv422p10le -c:v prores_ks lying.mov
ff -i lying.mov -c copy -metadata:s:v rotate=270 hlg-prores-turned.mov
ff "${CARD[@]}" "${TONE[@]}" -c:v qtrle -c:a pcm_s16le -ar 8000 animation-alpha-sound.mov
ff "${CARD[@]}" "${TONE[@]}" -c:v mpeg2video -pix_fmt yuv420p -c:a aac mpeg2-sound.mov
ff "${CARD[@]}" -frames:v 1 -c:v mpeg4 mpeg4.avi
ff "${CARD[@]}" -frames:v 1 -compression_algo deflate still.tif
ff "${CARD[@]}" -frames:v 1 still.png
convert -size 2x2 'xc:#14283C' -define png:exclude-chunks=date,time,text,tIME,tEXt,bKGD gamma-tag.png
ff "${TONE[@]}" -c:a aac sound-only.mp4
ff "${TONE[@]}" -ar 8000 -c:a pcm_u8 tone.wav
ff "${TONE[@]}" -ar 8000 -c:a alac lossless.m4a
ff "${TONE[@]}" -ar 8000 -c:a adpcm_ms adpcm.wav
ff "${TONE[@]}" -ar 8000 -c:a pcm_f64le 64-bit.wav
# Loud, then silent: neither tells how long it is.
UNEVEN=(-f lavfi -i "anoisesrc=r=16000:a=0.5:d=6:s=1,volume='lt(t,1)':eval=frame")
ff "${UNEVEN[@]}" -c:a aac -b:a 24k uneven.aac
ff "${UNEVEN[@]}" -c:a libmp3lame -q:a 9 -write_xing 0 uneven.mp3
ff -i h264-aac.mp4 -c:v copy -c:a ac3 -b:a 32k h264-ac3.mp4
ff "${TONE[@]}" -af 'pan=7.1|FC=c0' center-of-7.1.flac
rm lying.mov lying.mp4

# Four frames at 10 fps of a patterned square of 24 pixels that moves 8 pixels a frame, from x = 8.
ff -f lavfi -i "color=s=64x32:r=10:d=0.4,format=gray,geq='between(X-8*N,8,31)*between(Y,4,27)*(190+60*sin((X-8*N)/4)*cos(Y/5))'" \
  -vf $TO709 "${TAGS[@]}" -c:v prores_ks -pix_fmt yuv422p10le moving-square.mov

# 37 x 35 pixels, red rising to the right and green downwards, with passes beside the color as renderers write them.
oiiotool --pattern fill:topleft=0,0,0.25,0.5:topright=2,0,0.25,0.5:bottomleft=0,1,0.25,1:bottomright=2,1,0.25,1 37x35 4 \
  --ch R,G,B,A,Z=7,AO.R=1,AO.G=0,AO.B=1,AO.A=0,id=1 -d float -o ramps.exr
halves=()
for channel in {,AO.}{R,G,B,A}; do halves+=(-d "$channel=half"); done
for kind in rle zip piz pxr24 b44a dwaa; do
  oiiotool ramps.exr -d uint32 -d Z=float "${halves[@]}" --compression $kind -o "passes-$kind.exr"
done
for kind in piz pxr24 dwab; do
  oiiotool ramps.exr -d float --tile 32 16 --compression $kind -o "tiled-float-$kind.exr"
done
rm ramps.exr
